/*
 * Runs the platform adapters against fake host objects on window, and without them to see the
 * fallback. A test lends such an object, calls the adapter, and compares what the host's mock
 * received with what the caller got back. Several tests lend or delete an object between two calls
 * of one adapter, so they depend on the adapter looking up its host at the time of the call.
 * Because window is shared by these tests, the clean-up after each one keeps a lent object from
 * leaking into the next.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { getApiHost } from '../hosts'
import { authTokens } from './auth-tokens'
import { clipboard } from './clipboard'
import { desktopSettings } from './desktop-settings'
import { filePicker } from './file-picker'
import { hostBridge } from './host-bridge'
import { network } from './network'
import { notifier } from './notifier'
import { printer } from './printer'
import { system } from './system'
import { hostSession, storage } from './web-storage'
import { whatsapp } from './whatsapp'

const bridge = window as unknown as Record<string, unknown>
let lent: string[] = []
/**
 * Noting the names here is what lets the clean-up find them. An object assigned to window directly
 * would stay for the following tests.
 */
function lend(objects: Record<string, object>): void {
  Object.assign(bridge, objects)
  lent.push(...Object.keys(objects))
}
afterEach(() => {
  // A test may have deleted the object already, or lent the same name twice. Deleting a missing
  // property does nothing, so neither case needs a check.
  for (const name of lent) delete bridge[name]
  lent = []
  vi.restoreAllMocks()
})

describe('network', () => {
  const request = vi.fn()
  beforeEach(() => {
    lend({ networkApi: { request } })
    // The mock is shared by this block, so the reset drops the recorded calls and the status 0
    // answer that another test sets.
    request.mockReset().mockResolvedValue({ status: 200, ok: true, body: '{"a":1}' })
  })

  it('sends serialisable requests through the host', async () => {
    const headers = new Headers({ 'client-id': 'scribe-web' })
    const response = await network.request('https://api.test/x', { method: 'post', headers, body: '{}' })
    await network.request('https://api.test/x')
    expect(await response.json()).toEqual({ a: 1 })
    // A host call takes plain data: the Headers instance arrives as an ordinary object and 'post'
    // as 'POST'. Left-out options are filled in, giving GET, no headers and a null body.
    const fixed = { url: 'https://api.test/x', retry: false, nalvoHost: '' }
    expect(request.mock.calls).toEqual([
      [{ ...fixed, method: 'POST', headers: { 'client-id': 'scribe-web' }, body: '{}' }],
      [{ ...fixed, method: 'GET', headers: {}, body: null }],
    ])
  })

  it('treats a missing response as a failure', async () => {
    // The standard Response constructor refuses a status of 0, so the adapter has to report this
    // failure to its caller in some other way.
    request.mockResolvedValue({ status: 0, ok: false, body: '' })
    const response = await network.request('https://api.test/x')
    expect([response.ok, response.status, await response.text()]).toEqual([false, 0, ''])
    await expect(response.json()).rejects.toThrow(SyntaxError)
  })

  it('rejects file bodies, and requests without a host', async () => {
    // A Blob is refused before the host is asked, which the last assertion proves by finding no
    // call at all.
    await expect(network.request('https://api.test', { body: new Blob() })).rejects.toThrow('Only texts')
    delete bridge['networkApi']
    await expect(network.request('https://api.test')).rejects.toThrow('network bridge is not available')
    expect(request).not.toHaveBeenCalled()
  })
})

describe('tokens', () => {
  const none = { authToken: '', refreshToken: null }

  // The pair from the page load wins, even where getTokens answers with none. A null refresh token
  // is left out of the result instead of being passed on as null.
  it.each([
    [
      'the pair of the page load',
      { authToken: 'a', refreshToken: 'r' },
      none,
      { accessToken: 'a', refreshToken: 'r' },
    ],
    [
      'the host’s when the page load had none',
      none,
      { authToken: 'b', refreshToken: null },
      { accessToken: 'b' },
    ],
    ['nothing before the sign-in', none, none, null],
  ])('are %s', async (_, initialTokens, current, expected) => {
    lend({ authApi: { initialTokens, getTokens: async () => current } })
    expect(await authTokens.getTokens()).toEqual(expected)
  })

  it('are refreshed by the host', async () => {
    expect(await authTokens.refresh()).toBeNull()
    // The second answer still carries tokens, but refreshed is false, so they must not be returned
    // as if they were new.
    const refreshConnectToken = vi
      .fn()
      .mockResolvedValueOnce({ refreshed: true, authToken: 'b', refreshToken: 's' })
      .mockResolvedValueOnce({ refreshed: false, authToken: 'b', refreshToken: 's' })
    lend({ authApi: { refreshConnectToken } })
    expect(await authTokens.refresh()).toEqual({ accessToken: 'b', refreshToken: 's' })
    expect(await authTokens.refresh()).toBeNull()
    expect(refreshConnectToken).toHaveBeenCalledWith(getApiHost())
  })
})

describe('recording control when embedded in a frame', () => {
  // Imitates a message from the embedding page. The origin defaults to the page's own, so a test
  // names one only to be refused.
  const post = (data: unknown, origin = window.location.origin) =>
    window.dispatchEvent(new MessageEvent('message', { data, origin }))

  it('accepts commands only from its own origin', () => {
    const [start, setup, pause] = [vi.fn(), vi.fn(), vi.fn()]
    const stops = [hostBridge.onStart(start), hostBridge.onSetup(setup), hostBridge.onPause(pause)]
    const payload = { accessToken: 'a' }
    post({ type: 'scribe:setup', payload }, 'https://elsewhere.test')
    post({ type: 'scribe:setup', payload })
    // This comes from the accepted origin too, yet the pause handler is expected to stay silent:
    // in a frame, only setup and start get through here.
    post({ type: 'scribe:pause' })
    post({ type: 'scribe:start', payload })
    // Other scripts can post anything, so the listener has to cope with data that has no type to
    // read.
    post(null)
    expect(setup.mock.calls).toEqual([[payload]])
    // The start handler receives whether the page has the focus, not the payload of the message.
    // One call also shows that the foreign setup message started nothing.
    expect(start.mock.calls).toEqual([[document.hasFocus()]])
    expect(pause).not.toHaveBeenCalled()
    // Each unsubscriber runs twice, because calling it again must do no harm.
    for (const stop of [...stops, ...stops]) stop()
    post({ type: 'scribe:start' })
    expect(start).toHaveBeenCalledOnce()
  })

  it('switches to the desktop host once it is available', () => {
    const stop = vi.fn()
    const onStartRequest = vi.fn(() => stop)
    lend({ scribeApi: { onStartRequest, onStart: vi.fn() } })
    const handler = vi.fn()
    // Subscribes and unsubscribes at once. The stop mock proves that the host's own unsubscriber
    // is what the caller gets, and the frame message after it must no longer be heard.
    hostBridge.onStart(handler)()
    post({ type: 'scribe:start' })
    expect(onStartRequest).toHaveBeenCalledWith(handler)
    expect(stop).toHaveBeenCalledOnce()
    expect(handler).not.toHaveBeenCalled()
    // The lent object has no member for status updates, so the call has to pass without an error.
    expect(hostBridge.updateStatus('recording', 's1')).toBeUndefined()
  })
})

it('without a host, desktop settings return the defaults and store nothing', async () => {
  // The answer is the defaults with the change merged in. The next read gives enabled as true
  // again, since nothing was stored.
  expect(await desktopSettings.updateShortcutPreferences({ enabled: false })).toEqual({
    enabled: false,
    shortcut: 'Ctrl + S',
  })
  expect((await desktopSettings.getShortcutPreferences()).enabled).toBe(true)
  // The defaults replace a missing host, not a failing one: its error must reach the caller.
  lend({ desktopSettingsApi: { getShortcutPreferences: async () => Promise.reject(new Error('no disk')) } })
  await expect(desktopSettings.getShortcutPreferences()).rejects.toThrow('no disk')
})

// One audio entry is enough, whatever its case: '.PDF,.M4A' opens the audio dialog although a
// document type comes first. Without a filter the document dialog is used.
it.each([
  ['audio/*', 'audio'],
  ['.PDF,.M4A', 'audio'],
  ['.pdf,image/png', 'document'],
  [undefined, 'document'],
])("files: %s opens the host's %s dialog", async (accept, type) => {
  // The first answer is turned into a real File, whose single byte 65 reads as 'A'. The second,
  // null, has to become an empty list.
  const openFile = vi
    .fn()
    .mockResolvedValueOnce([{ name: 'a.mp3', type: 'audio/mpeg', size: 1, data: new Uint8Array([65]) }])
    .mockResolvedValueOnce(null)
  lend({ fileApi: { openFile } })
  const [file] = await filePicker.pickFiles({ accept, multiple: true })
  expect([file?.name, file?.type, await file?.text()]).toEqual(['a.mp3', 'audio/mpeg', 'A'])
  expect(openFile).toHaveBeenCalledWith({ type, accept, multiple: true })
  expect(await filePicker.pickFiles()).toEqual([])
})

it('files: cancelling the browser’s file chooser returns an empty list', async () => {
  // A regular function is needed here, as this must be the clicked input. The event fires during
  // the click, so the adapter has to listen before it clicks.
  vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementation(function cancel(this: HTMLInputElement) {
    this.dispatchEvent(new Event('cancel'))
  })
  expect(await filePicker.pickFiles()).toEqual([])
})

it('printing: the host renders the PDF; without a host, scripts in the printed page are blocked', async () => {
  lend({ printApi: { htmlToPdf: async (html: string) => new TextEncoder().encode(`%PDF ${html}`) } })
  const made = await printer.htmlToPdf('<p>Note</p>')
  expect([made.type, await made.text()]).toEqual(['application/pdf', '%PDF <p>Note</p>'])
  delete bridge['printApi']
  // The frame is caught here and not attached, so it loads nothing. The result must come without
  // waiting for it, as an empty PDF.
  const append = vi.spyOn(document.body, 'append').mockReturnValue()
  expect(await printer.htmlToPdf('<p>Note</p>')).toMatchObject({ type: 'application/pdf', size: 0 })
  const frame = append.mock.calls[0]?.[0] as HTMLIFrameElement
  // The sandbox lacks allow-scripts, which blocks scripts in the note. The same origin lets the
  // page reach into the frame, and modals are needed for the print dialog.
  expect(frame.getAttribute('sandbox')).toBe('allow-same-origin allow-modals')
})

it.each([
  ['no print event comes', [], 'No print dialog opened'],
  ['the dialog has no printer to offer', ['beforeprint', 'afterprint'], 'No print dialog opened'],
  ['the dialog was open', ['beforeprint', 'pause', 'afterprint'], null],
])('printing: %s', async (_, events, failure) => {
  vi.useFakeTimers()
  // Takes the place of the frame's window. Its print does nothing, so the print events are exactly
  // those that the table row lists.
  const page = Object.assign(new EventTarget(), { focus() {}, print() {} })
  const frames: HTMLIFrameElement[] = []
  // A frame outside the document has a null contentWindow, so the mock defines one on the element
  // itself instead of attaching it.
  vi.spyOn(document.body, 'append').mockImplementation((frame) => {
    frames.push(frame as HTMLIFrameElement)
    Object.defineProperty(frame, 'contentWindow', { value: page })
  })
  const removed = vi.spyOn(HTMLIFrameElement.prototype, 'remove')
  const outcome = printer.printHtml('<p>Note</p>').then(
    () => null,
    (error: Error) => error.message,
  )
  // Forgets removals made while the frame was being set up, so that the last assertion counts only
  // those after it has loaded.
  removed.mockClear()
  frames[0]!.dispatchEvent(new Event('load'))
  // Time between the two print events is what tells an open dialog from none: 2000 ms pass in the
  // third row, and 0 ms in the second, which must fail.
  for (const event of events)
    if (event === 'pause') vi.advanceTimersByTime(2000)
    else page.dispatchEvent(new Event(event))
  // Fake timers stand still by themselves. Without this step, a row with no events could leave the
  // outcome pending for good.
  vi.advanceTimersByTime(5000)
  expect(await outcome).toBe(failure)
  expect(removed).toHaveBeenCalled()
  vi.useRealTimers()
})

it('printing: a second note does not cancel one that is still loading', () => {
  // As append does nothing, neither frame gets a load event, and both notes are still loading when
  // the removals are checked.
  vi.spyOn(document.body, 'append').mockReturnValue()
  const removed = vi.spyOn(HTMLIFrameElement.prototype, 'remove')
  void printer.printHtml('<p>First</p>')
  void printer.printHtml('<p>Second</p>')
  expect(removed).not.toHaveBeenCalled()
})

it('the clipboard, notifications and external links go through the host', async () => {
  const [write, show, openExternal] = [vi.fn(), vi.fn(), vi.fn()]
  lend({
    clipboardApi: { write },
    notificationApi: { show },
    systemApi: { openExternal, appVersion: '1.2.3' },
  })
  await clipboard.writeText('a')
  await clipboard.writeRich('<b>a</b>')
  await notifier.show('Done', { icon: 'x.png', silent: true })
  await system.openExternal('https://a.test')
  // Rich text without a plain version is sent with an empty text, so the host gets both fields.
  expect(write.mock.calls).toEqual([[{ text: 'a' }], [{ html: '<b>a</b>', text: '' }]])
  // The icon is dropped on the way to the host, and the missing body is filled in.
  expect(show).toHaveBeenCalledWith({ title: 'Done', body: '', silent: true })
  expect(openExternal).toHaveBeenCalledWith('https://a.test')
  expect(system.getAppVersion()).toBe('1.2.3')
})

it('storage: only local storage is mirrored to hosts that support it', () => {
  const set = vi.fn()
  // This host has no member for removals, so removing 'b' must work in the browser alone. The
  // session's 'a' must neither reach the host nor overwrite the local one.
  lend({ storageApi: { set } })
  storage.local.set('a', '1')
  storage.session.set('a', '2')
  storage.local.remove('b')
  expect([storage.local.get('a'), storage.session.get('a'), storage.local.get('b')]).toEqual(['1', '2', null])
  expect(set.mock.calls).toEqual([['a', '1']])
})

it('storage: the host keeps the session through a reload, and the browser gets none of it', () => {
  const held = new Map<string, string>()
  // Plays the host's side, where null means that the key is deleted.
  const write = (key: string, value: string | null) =>
    value === null ? void held.delete(key) : void held.set(key, value)
  // Each call acts as a page load: the new session starts from a copy of what the host holds at
  // that moment.
  const load = () => hostSession({ initial: Object.fromEntries(held), write })
  const first = load()
  for (const key of ['kept', 'changed', 'removed']) first.set(key, 'before')
  window.dispatchEvent(new Event('pagehide'))
  // Changes made after pagehide must still reach the next load, so the host cannot be given its
  // data once and for all at that event.
  first.set('changed', 'during')
  first.remove('removed')
  expect(Object.values(sessionStorage).join()).not.toContain('during')
  const next = load()
  expect(['kept', 'changed', 'removed'].map((key) => next.get(key))).toEqual(['before', 'during', null])
})

it('storage: a full one drops the value, and does not throw', () => {
  vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
    throw new DOMException('Full', 'QuotaExceededError')
  })
  expect([storage.local.set('full', '1'), storage.local.get('full')]).toEqual([false, null])
})

it('WhatsApp reports when it is unavailable, and forwards calls otherwise', async () => {
  const document = { phoneNumber: '1', pdfBuffer: new Uint8Array(), fileName: 'a.pdf' }
  expect(await whatsapp.getStatus()).toEqual({ status: 'disconnected' })
  expect(await whatsapp.sendDocument(document)).toEqual({
    success: false,
    error: 'WhatsApp is not available',
  })
  // The socket is an extra field that must not be passed on: toEqual would fail if it were still
  // in the result.
  lend({ whatsappApi: { getStatus: async () => ({ status: 'connected', phoneNumber: '+1', socket: {} }) } })
  expect(await whatsapp.getStatus()).toEqual({ status: 'connected', phoneNumber: '+1' })
})
