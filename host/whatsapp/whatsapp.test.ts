/*
 * Drives the WhatsApp service through its channel handlers, as a page would, against a fake client
 * whose connection events are fired by hand. Fake timers let the tests step through reconnect
 * delays, and whatever is pushed to windows is collected in one list. The tests cover linking,
 * sending, reconnecting, unlinking and the normalising of phone numbers.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sleep } from '../../common/sleep.ts'
import type { HostChannels } from '../bridge/channels.ts'
import type { InvokeChannels } from '../bridge/contract.ts'
import type { Connectivity } from '../native/sync/connectivity.ts'
import { silentReporting } from '../testing.ts'
import type { LinkedDeviceEvents } from './linked-device.ts'
import { createWhatsApp, toWhatsAppDigits } from './whatsapp.ts'

const pushed = vi.hoisted(() => [] as unknown[])
vi.mock('electron', () => ({
  ipcMain: {},
  BrowserWindow: {
    getAllWindows: () => [
      {
        isDestroyed: () => false,
        webContents: {
          isDestroyed: () => false,
          // The channel is ignored, so statuses and QR codes share one list, in the order they
          // were pushed.
          send: (_channel: string, data: unknown) => pushed.push(data),
        },
      },
    ],
  },
}))

beforeEach(() => {
  // Emptied in place, because the Electron mock pushes to this same array.
  pushed.length = 0
  vi.useFakeTimers()
})
afterEach(() => void vi.useRealTimers())

/** A fake WhatsApp: the test triggers each connection's events. */
function setUp(isOnline = true) {
  // The index is the order of successful connects: `connections[1]` belongs to the second one, and
  // its events can still be fired after a third has begun.
  const connections: LinkedDeviceEvents[] = []
  const device = { sendPdf: vi.fn(async () => {}), logOut: vi.fn(async () => {}), end: vi.fn() }
  const pairing = { exists: () => true, forget: vi.fn(async () => {}) }
  // Resolves without firing an event, so the service holds a device while its status is still
  // "connecting".
  const connect = vi.fn(async (events: LinkedDeviceEvents) => {
    connections.push(events)
    return device
  })
  const showNotification = vi.fn()
  const handlers = new Map<string, (page: null, argument?: unknown) => unknown>()
  const connectivity = {
    checkConnectivity: async () => isOnline,
    acquireConnectivityPolling: () => () => {},
    // Runs on the fake clock, so an outage ends 90 s after the service starts to wait.
    waitForOnline: () => sleep(90_000),
  } as unknown as Connectivity
  const whatsApp = createWhatsApp({
    client: { pairing, connect },
    reporting: silentReporting,
    showNotification,
    connectivity,
  })
  whatsApp.registerChannels({
    handle: (channel: string, handler: (page: null) => unknown) => handlers.set(channel, handler),
  } as unknown as HostChannels)
  const call = async <C extends keyof InvokeChannels>(channel: C, ...args: Parameters<InvokeChannels[C]>) =>
    (await handlers.get(channel)!(null, ...(args as [unknown]))) as ReturnType<InvokeChannels[C]>
  return { whatsApp, connections, device, pairing, connect, showNotification, call }
}

const prescription = { phoneNumber: '98765 43210', pdfBuffer: new Uint8Array([1]), fileName: 'note.pdf' }

it('links a phone and sends prescriptions from it', async () => {
  const { connections, device, showNotification, call } = setUp()
  await call('whatsapp:connect')
  connections[0]!.qrCode('scan me')
  // The device exists by now, but `opened` hasn't fired, and sending needs both.
  expect(await call('whatsapp:send-document', prescription)).toEqual({
    success: false,
    error: 'WhatsApp is not connected',
  })
  connections[0]!.opened('+4512345678')
  expect(await call('whatsapp:status')).toEqual({ status: 'connected', phoneNumber: '+4512345678' })
  expect(await call('whatsapp:send-document', prescription)).toEqual({ success: true })
  expect(device.sendPdf).toHaveBeenCalledWith(
    '919876543210',
    expect.objectContaining({ fileName: 'note.pdf' }),
  )
  expect(showNotification).toHaveBeenCalledOnce()
  device.sendPdf.mockRejectedValueOnce(new Error('Nobody uses WhatsApp with this number'))
  expect(await call('whatsapp:send-document', prescription)).toEqual({
    success: false,
    error: 'Nobody uses WhatsApp with this number',
  })
  // Still the one from the successful send: a failed send shows no notification.
  expect(showNotification).toHaveBeenCalledOnce()
  expect(pushed).toEqual(['connecting', 'scan me', 'connected'])
})

it('reports a new link once, although WhatsApp reconnects after the scan', async () => {
  const { whatsApp, connections, call } = setUp()
  const linked = vi.fn<() => void>()
  whatsApp.linked.add(linked)
  await call('whatsapp:connect')
  connections[0]!.qrCode('scan me')
  // The first round is the reconnect after the scan, and its `opened` reports the link. The second
  // is an ordinary reconnect, which must not report it again. Both wait 3 s, because `opened`
  // resets the reconnect count.
  for (const index of [0, 1]) {
    connections[index]!.closed(false)
    await vi.advanceTimersByTimeAsync(3000)
    connections[index + 1]!.opened('+45')
  }
  expect(linked).toHaveBeenCalledOnce()
})

it.each([
  ['the doctor connects', true],
  ['an outage ends', false],
])('reconnects after 3, 6, 9, 12 and 15 s, then gives up until %s', async (_event, isOnline) => {
  const { whatsApp, connections, connect, call } = setUp(isOnline)
  await whatsApp.autoConnectWhatsApp()
  for (const seconds of [3, 6, 9, 12, 15]) {
    connections.at(-1)!.closed(false)
    const before = connect.mock.calls.length
    // Stops 1 ms short of the delay to prove that the attempt doesn't come early.
    await vi.advanceTimersByTimeAsync(seconds * 1000 - 1)
    expect(connect).toHaveBeenCalledTimes(before)
    await vi.advanceTimersByTimeAsync(1)
    expect(connect).toHaveBeenCalledTimes(before + 1)
  }
  // The sixth loss, after one automatic connect and five reconnects, finds the allowance used up.
  connections.at(-1)!.closed(false)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(connect).toHaveBeenCalledTimes(6)
  expect(await call('whatsapp:status')).toEqual({ status: 'disconnected' })
  // Completes the 90 s. The offline case then connects a seventh time by itself, while the online
  // case stays at six.
  await vi.advanceTimersByTimeAsync(30_000)
  expect(connect).toHaveBeenCalledTimes(isOnline ? 6 : 7)
  // Online, this makes the seventh connection. Offline, the seventh is already connecting, so the
  // call does nothing. Either way the count starts afresh, and the next loss leads to connection
  // eight after 3 s.
  await call('whatsapp:connect')
  connections.at(-1)!.closed(false)
  await vi.advanceTimersByTimeAsync(3000)
  expect(connect).toHaveBeenCalledTimes(8)
})

it('forgets the phone when either side unlinks, and does not reconnect', async () => {
  const { connections, connect, device, pairing, call } = setUp()
  await call('whatsapp:connect')
  connections[0]!.opened(null)
  connections[0]!.closed(true)
  expect(pairing.forget).toHaveBeenCalledOnce()
  expect(device.end).toHaveBeenCalledOnce()

  await call('whatsapp:connect')
  connections[1]!.closed(false)
  device.logOut.mockRejectedValue(new Error('Connection Closed'))
  // Must cancel the 3 s timer that the loss above started, or `connect` would be called a third
  // time.
  await call('whatsapp:disconnect') // while a reconnect is pending
  await vi.advanceTimersByTimeAsync(60_000)
  connections[1]!.opened('+45') // a late event from the old connection
  expect(connect).toHaveBeenCalledTimes(2)
  expect(pairing.forget).toHaveBeenCalledTimes(2)
  expect(await call('whatsapp:status')).toEqual({ status: 'disconnected' })
})

it('can connect again after a failed attempt', async () => {
  const { connect, call } = setUp()
  connect.mockRejectedValueOnce(new Error('no key store'))
  // The failure has to put the status back to "disconnected", because a connect call in any other
  // status returns without doing anything.
  await expect(call('whatsapp:connect')).rejects.toThrow('no key store')
  await call('whatsapp:connect')
  expect(pushed).toEqual(['connecting', 'disconnected', 'connecting'])
})

// Both Singapore numbers and the Danish one have ten digits too, so only the "+" keeps them from
// getting a 91. It counts inside brackets as well.
it.each([
  ['98765 43210', '919876543210'],
  ['+91 98765-43210', '919876543210'],
  ['+65 6123 4567', '6561234567'],
  ['+45 12 34 56 78', '4512345678'],
  ['(91) 98765 43210', '919876543210'],
  ['(+65) 6123 4567', '6561234567'],
])('normalises the number %s to %s', (given, digits) => expect(toWhatsAppDigits(given)).toBe(digits))

// Letters survive the stripping of separators, so the digit check throws.
it('sends nothing to an invalid number', () => expect(() => toWhatsAppDigits('see file')).toThrow())
