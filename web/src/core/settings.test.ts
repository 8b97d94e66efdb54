/*
 * Checks how environment variables replace settings, and how the host table and the access token
 * follow setHostConfig. The module registry is reset before each test, so a dynamic import starts
 * with fresh module state.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { settings, withOverrides } from './settings'

beforeEach(() => vi.resetModules())

it('overrides each setting from its environment variable', () => {
  const defaults = { hosts: { PROD: { api: 'a', doctorProfiles: 'b' } }, agentId: 'c' }
  // The empty agent id counts as set and replaces 'c', while VITE_HOSTS is ignored because hosts
  // is an object, whose fields are looked up one by one.
  const environment = { VITE_HOSTS_PROD_DOCTOR_PROFILES: 'x', VITE_AGENT_ID: '', VITE_HOSTS: 'y' }
  expect(withOverrides(defaults, environment)).toEqual({
    hosts: { PROD: { api: 'a', doctorProfiles: 'x' } },
    agentId: '',
  })
})

it('the host table defaults to production, and a configuration without a token clears the token', async () => {
  settings.hosts.DEV = { ...settings.hosts.DEV, api: 'https://api.dev', voice: 'https://voice.dev' }
  // Must precede the imports below, which then read the table changed above.
  vi.doMock('./settings', () => ({ settings }))
  const { getApiHost, getVoiceApiHost, setHostConfig } = await import('./hosts')
  const { currentAccessToken } = await import('./access-token')
  const state = () => [getApiHost(), getVoiceApiHost(), currentAccessToken()]
  const { api } = settings.hosts.PROD
  expect(state()).toEqual([api, `${api}/voice/api/v2`, undefined])
  setHostConfig({ env: 'DEV', auth_token: 'a' })
  expect(state()).toEqual(['https://api.dev', 'https://voice.dev/voice/api/v2', 'a'])
  // The empty env keeps DEV, but the missing auth_token clears 'a'.
  setHostConfig({ env: '' })
  expect(state()).toEqual(['https://api.dev', 'https://voice.dev/voice/api/v2', undefined])
  setHostConfig({ env: 'PROD', auth_token: 'b', refresh_token: 'never kept' })
  expect(state()).toEqual([api, `${api}/voice/api/v2`, 'b'])
})
