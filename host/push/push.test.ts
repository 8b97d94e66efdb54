/*
 * Runs the push code against a mocked Electron, a mocked back end and an in-memory settings store.
 * Each test calls `start`, then plays the outside world: it delivers messages, changes the
 * credentials or signs a doctor in or out. The results are read from the requests sent, the
 * notifications shown and the stored values. The store and the sign-in state are reset before each
 * test but shared by all `start` calls within one.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeEach, expect, it, vi } from 'vitest'
import type { SettingsStore } from '../contracts.ts'
import { silentReporting, testEnvironment } from '../testing.ts'
import type { PushReceiverOptions } from './push-receiver.ts'
import { createPush } from './push.ts'

/**
 * Vitest moves the `vi.mock` calls above the imports, so the objects that their factories use must
 * be created there too.
 */
const { apple, sendDirect } = vi.hoisted(() => ({
  apple: { token: 'apple-1', received: (_event: null, _payload: object) => {} },
  sendDirect: vi.fn(),
}))
vi.mock('electron', () => ({
  pushNotifications: {
    // Keeps the handler that the code under test registers, so that a test can deliver a macOS
    // message by calling `apple.received`.
    on: (_event: string, handler: typeof apple.received) => (apple.received = handler),
    registerForAPNSNotifications: async () => apple.token,
  },
  safeStorage: {
    isEncryptionAvailable: () => true,
    // Reversing the bytes is enough to make sealed text differ from plain text and still be
    // restored by `decryptString`.
    encryptString: (text: string) => Buffer.from(text).reverse(),
    // `reverse` works in place, so the copy leaves the caller's buffer unchanged.
    decryptString: (sealed: Buffer) => Buffer.from(sealed).reverse().toString(),
  },
}))
vi.mock('../network/direct-request.ts', () => ({ sendDirect }))

const firebase = { projectId: 'p', appId: 'a', apiKey: 'k', senderId: '1' }
let values: Record<string, unknown>
let signedIn: boolean

beforeEach(() => {
  values = {}
  signedIn = true
  sendDirect.mockReset()
  sendDirect.mockImplementation(async () => new Response('{}'))
  vi.spyOn(console, 'log').mockImplementation(() => {})
})

const contents = mkdtempSync(join(tmpdir(), 'push-'))
/**
 * The code looks for the profile one level above the resources folder. That folder is never
 * created here, since `join` resolves the `..` without touching the disk.
 */
const profile = join(contents, 'embedded.provisionprofile')
// Written again before each test, because one of them deletes it.
beforeEach(() => writeFileSync(profile, ''))
afterAll(() => rmSync(contents, { recursive: true }))

/**
 * Acts like a launch of the program: each call builds a new push object, but the settings in
 * `values` survive from the previous one.
 */
async function start(platform: 'win32' | 'darwin') {
  const showNotification = vi.fn()
  // Assigned only when the code creates a receiver, which it does on Windows; after a macOS start
  // it is undefined in spite of its type.
  let receiver!: PushReceiverOptions
  const store: SettingsStore = {
    get: (key) => values[key],
    set: (key, value) => void (values[key] = value),
    delete(key) {
      delete values[key]
    },
  }
  const push = createPush({
    environment: testEnvironment(
      { firebase },
      { platform, folders: { app: '', userData: '', resources: join(contents, 'Resources') } },
    ),
    reporting: silentReporting,
    tokens: { getAuthToken: () => (signedIn ? 'access' : null) },
    store,
    showNotification,
    createReceiver(options) {
      receiver = options
      return { connect: async () => {}, destroy() {} }
    },
  })
  await push.start()
  return { push, showNotification, receiver, store }
}

const registered = () =>
  sendDirect.mock.calls.map(([{ body }]) => (JSON.parse(body as string) as { token: string }).token)
/**
 * Immediates run after the pending promise callbacks, so work that the code doesn't await, such as
 * the registration after a sign-in, has gone as far as it can.
 */
const settled = () => new Promise((done) => setImmediate(done))

it('retries the device registration until it succeeds, and repeats it for the next doctor', async () => {
  signedIn = false
  const first = await start('darwin')
  expect(registered()).toEqual([])
  signedIn = true
  sendDirect.mockImplementationOnce(async () => new Response('busy', { status: 503 }))
  first.push.signInChanged()
  // This attempt is the first request. It gets a 503, so the token isn't stored as registered.
  await settled()
  await start('darwin')
  // The second start sent the second request, which succeeded and stored the token. This third
  // start finds the same token and sends nothing, hence two requests in total.
  const third = await start('darwin')
  expect(registered()).toEqual(['apple-1', 'apple-1'])
  // A change of sign-in deletes the stored token, so the same device is registered once more.
  third.push.signInChanged()
  await settled()
  expect(registered()).toHaveLength(3)
  expect(sendDirect.mock.calls[2]![0]).toMatchObject({
    url: 'https://api.maker.test/v1/devices/register',
    headers: { Authorization: 'Bearer access' },
  })
})

it('registers the next doctor while the previous registration is still in flight', async () => {
  const { push } = await start('darwin')
  let answer!: (response: Response) => void
  sendDirect.mockImplementationOnce(() => new Promise((done) => (answer = done)))
  push.signInChanged()
  // The request must have been sent before `answer` is called below, since sending it is what
  // assigns `answer`.
  await settled()
  push.signInChanged()
  answer(new Response('{}'))
  await settled()
  // One request from the start and one for each change. The second change must run after the first
  // has stored its token; otherwise it would find that token and skip the third request.
  expect(registered()).toHaveLength(3)
})

it('registers the next doctor even if the previous registration hangs', async () => {
  const { push } = await start('darwin')
  // `setImmediate` stays real, because `settled` depends on it.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // This promise never settles and ignores the signal it is given, so the queue can move on only
  // if the time limit itself gives up.
  sendDirect.mockImplementationOnce(() => new Promise(() => {}))
  push.signInChanged()
  push.signInChanged()
  await settled()
  // Equals the time limit of a registration.
  await vi.advanceTimersByTimeAsync(15_000)
  vi.useRealTimers()
  expect(registered()).toHaveLength(3)
})

it('does not register a Mac program that was signed without a push profile', async () => {
  rmSync(profile)
  await start('darwin')
  expect(registered()).toEqual([])
})

it('encrypts the receiver’s credentials, and reads plain-text ones from earlier versions', async () => {
  const { receiver } = await start('win32')
  receiver.credentialsChanged({ fcm: { token: 'windows-1' } })
  await settled()
  expect(registered()).toEqual(['windows-1'])
  expect(JSON.stringify(values['push.fcmCredentials'])).not.toContain('windows-1')
  expect((await start('win32')).receiver.credentials).toEqual({ fcm: { token: 'windows-1' } })

  values['push.fcmCredentials'] = { fcm: { token: 'old' } }
  expect((await start('win32')).receiver.credentials).toEqual({ fcm: { token: 'old' } })
  // Reading the old object also replaced it with its sealed form, which is a string.
  expect(typeof values['push.fcmCredentials']).toBe('string')
})

it('shows each message once, and remembers the last 201', async () => {
  const { receiver, showNotification } = await start('win32')
  receiver.received({ notification: { title: 'Notes', body: 'Ready' } }, 'm0')
  receiver.received({ notification: { title: 'Notes', body: 'Ready' } }, 'm0')
  receiver.received({ data: { body: 'Only data' } }, 'm1')
  // These have a title but no body, so they show nothing, yet their ids are remembered.
  for (let i = 2; i < 203; i++) receiver.received({ notification: { title: 'Silent' } }, `m${i}`)
  expect(showNotification.mock.calls).toEqual([
    [{ title: 'Notes', body: 'Ready' }],
    [{ title: 'NalvoScribe', body: 'Only data' }],
  ])
  const ids = values['push.fcmPersistentIds'] as string[]
  // 203 different ids arrived, m0 to m202. Each new one is added to the last 200, so m0 and m1
  // have been dropped.
  expect([ids.length, ids[0], ids.at(-1)]).toEqual([201, 'm2', 'm202'])

  signedIn = false
  receiver.received({ data: { body: 'For the doctor who signed out' } }, 'm203')
  expect(showNotification).toHaveBeenCalledTimes(2)
})

// Covers an alert object within `aps`, an alert string with its title beside it, and a bare body
// that gets the default title.
it.each([
  [{ aps: { alert: { title: 'T', body: 'B' } } }, { title: 'T', body: 'B' }],
  [
    { alert: 'Text', title: 'Other' },
    { title: 'Other', body: 'Text' },
  ],
  [{ body: 'Plain' }, { title: 'NalvoScribe', body: 'Plain' }],
])('parses a macOS message: %j', async (payload, shown) => {
  const { showNotification } = await start('darwin')
  apple.received(null, payload)
  expect(showNotification).toHaveBeenCalledWith(shown)
})
