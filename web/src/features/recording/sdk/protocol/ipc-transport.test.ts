// @vitest-environment node
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ProtocolIpcTransport, type IpcRequestMessage, type IpcResponseMessage } from './ipc-transport'

let sent: IpcRequestMessage[]
/**
 * The handler that the transport registers on the bridge. Calling it plays the part of the other
 * side.
 */
let reply: (message: IpcResponseMessage) => void
let transport: ProtocolIpcTransport
beforeEach(() => {
  vi.useFakeTimers()
  sent = []
  transport = new ProtocolIpcTransport({
    accessToken: 'token',
    bridge: { send: (message) => void sent.push(message), onResponse: (handler) => void (reply = handler) },
  })
})
afterEach(() => vi.useRealTimers())

it('matches replies to requests, and sends files as Base64', async () => {
  const status = transport.request({ method: 'GET', url: '/a' })
  const upload = transport.request({
    method: 'POST',
    url: '/b',
    isUpload: true,
    uploadBlob: new Blob(['sound']),
    uploadFormFields: { key: 'k' },
    uploadFileName: '1.mp3',
  })
  // The messages go out only after some asynchronous steps, since the blob has to be read first.
  await vi.waitFor(() => expect(sent).toHaveLength(2))
  expect(sent[1]).toMatchObject({
    blobData: btoa('sound'),
    uploadFileFieldName: 'file',
    uploadFileName: '1.mp3',
  })
  // The replies come in reverse order with an unknown id between them, so only matching by
  // correlationId can give each request its own answer.
  reply({ correlationId: sent[1]!.correlationId, status: 204 })
  reply({ correlationId: 'ipc_unknown', status: 500 })
  reply({ correlationId: sent[0]!.correlationId, status: 200, body: { a: 1 } })
  // The reply had no headers, and the transport fills in an empty object.
  expect(await status).toEqual({ status: 200, headers: {}, data: { a: 1 } })
  expect(await upload).toMatchObject({ status: 204 })
})

it('times out requests that get no reply', async () => {
  // The catch is attached before the clock moves, so the rejection is already handled when it
  // happens.
  const late = transport.request({ method: 'GET', url: '/a' }).catch((error: Error) => error.message)
  await vi.advanceTimersByTimeAsync(15_000)
  expect(await late).toBe('IPC request timed out after 15s')
  const open = transport.request({ method: 'GET', url: '/a' }).catch((error: Error) => error.message)
  // The timed-out message is still in the list, hence two. Waiting for the second makes sure that
  // its request is pending when destroy rejects everything.
  await vi.waitFor(() => expect(sent).toHaveLength(2))
  transport.destroy()
  expect(await open).toBe('IPC transport destroyed')
})
