import { EventEmitter } from 'node:events'
import { Readable } from 'node:stream'
import { expect, it, vi } from 'vitest'
import { sendDirect } from './direct-request.ts'

const request = vi.hoisted(() => vi.fn<() => object>())
vi.mock('electron', () => ({ net: { request } }))

/** A response like Electron's: unlike Node's, its stream is not tied to the connection. */
function answered(head: object) {
  const body = Object.assign(
    new Readable({ read() {} }),
    { statusCode: 200, statusMessage: 'OK', headers: {} },
    head,
  )
  const outgoing = Object.assign(new EventEmitter(), { end() {}, abort: vi.fn<() => void>() })
  request.mockReturnValueOnce(outgoing)
  const response = sendDirect({ url: 'https://files.test/1' })
  outgoing.emit('response', body)
  return { response, body, abort: outgoing.abort }
}

it('forwards a response with a non-Latin file name', async () => {
  const { response, body, abort } = answered({
    headers: { 'content-disposition': 'inline; filename="दवा.pdf"' },
  })
  body.push('%PDF')
  body.push(null)
  const disposition = (await response).headers.get('content-disposition')!
  expect(decodeURIComponent(disposition)).toBe('inline; filename="दवा.pdf"')
  expect(await (await response).text()).toBe('%PDF')
  expect(abort).not.toHaveBeenCalled()
})

it('rejects a response that can’t be forwarded', async () => {
  const { response, abort } = answered({ statusCode: 999 })
  await expect(response).rejects.toThrow(RangeError)
  expect(abort).toHaveBeenCalled()
})

it('releases the connection when the page stops reading', async () => {
  const { response, body, abort } = answered({})
  const closed = new Promise((done) => body.once('close', done))
  await (await response).body!.cancel()
  await closed
  expect(abort).toHaveBeenCalled()
})
