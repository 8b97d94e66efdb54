/*
 * Checks how client registration cleans up the credentials in the provider's answer, with the
 * network call mocked.
 */
import { expect, it, vi } from 'vitest'
import { createOidcClient } from './oidc-client.ts'

const sendDirect = vi.hoisted(() => vi.fn<() => Promise<Response>>())
vi.mock('../network/direct-request.ts', () => ({ sendDirect }))

it('trims the registered client id and secret before they are used', async () => {
  const client = createOidcClient({
    issuer: 'https://auth.test',
    redirectUri: 'http://localhost',
    version: '1',
  })
  const register = (client_id: string) => {
    // The secret has a line break in its middle as well, so trimming only the ends would not give
    // the expected value.
    sendDirect.mockResolvedValueOnce(Response.json({ client_id, client_secret: '\tsec\r\nret ' }))
    return client.registerOidcClient('https://auth.test/register')
  }
  expect(await register(' cid\n')).toEqual({ clientId: 'cid', clientSecret: 'secret' })
  await expect(register(' \n')).rejects.toThrow('missing client credentials')
})
