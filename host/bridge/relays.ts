/*
 * Remembers what the host pushes, so that a page handler which subscribes late still learns of it.
 * Each relay listens to its channels as soon as it is created and gives the page functions to
 * subscribe with, which hand over the remembered state at once and live pushes afterwards.
 * Commands are handed over once and then forgotten, whereas setup, WhatsApp, update and sync
 * states stay and go to each new subscriber. A relay must exist before the first push that it is
 * meant to remember.
 */
import { Listeners } from '../../common/listeners.ts'
import type {
  CommandWord,
  NativeSessionEvent,
  PushChannels,
  SessionSyncStatus,
  SetupPayload,
  WhatsAppStatus,
} from './contract.ts'
import type { TypedChannels } from './ipc.ts'

/** The other commands' handlers ignore the argument. */
type StartHandler = PushChannels['scribe:start']

/**
 * Passes a recording command from the host to the page, and acknowledges each handler call. Commands that arrive before
 * the page subscribes are counted, and replayed to its first handler.
 */
export function relayCommand({ subscribe, send }: TypedChannels, word: CommandWord) {
  // Each subscription gets an object of its own. A set of the bare functions would merge two
  // subscriptions of the same function, and ending one would end both.
  const handlers = new Set<{ run: StartHandler }>()
  let missed: boolean[] = []
  const runAndAcknowledge = (handler: StartHandler, hadFocus: boolean) => {
    try {
      handler(hadFocus)
    } catch {
      // Without an acknowledgement the host sends the command again.
      return
    }
    // Sent once the handler has returned; a promise that it returns is not awaited. Two handlers
    // cause two acknowledgements.
    send('scribe:command-consumed')(word)
  }
  subscribe(`scribe:${word}`)((hadFocus) => {
    // Live commands go to a copy of the set, so a handler that is added during the loop doesn't
    // get the current command.
    if (handlers.size === 0) missed.push(hadFocus)
    else for (const handler of Array.from(handlers)) runAndAcknowledge(handler.run, hadFocus)
  })
  return (run: StartHandler): (() => void) => {
    const handler = { run }
    handlers.add(handler)
    // The list is emptied before the replay, so a second subscriber doesn't run the same commands
    // again. If `missed` is [true, false], the first handler is called with true, then false. Once
    // all handlers have unsubscribed, commands collect again for the next one.
    const waiting = missed
    missed = []
    for (const hadFocus of waiting) runAndAcknowledge(run, hadFocus)
    return () => void handlers.delete(handler)
  }
}

/** Replays the last setup payload to handlers that subscribe after it arrived. */
export function relaySetup({ subscribe }: TypedChannels) {
  const handlers = new Listeners<[SetupPayload]>()
  let last: SetupPayload | null = null
  subscribe('scribe:setup')((payload) => {
    // Stored before the emit, so a handler that subscribes during it is given this payload and not
    // the previous one.
    last = payload
    handlers.emit(payload)
  })
  return (handler: (payload: SetupPayload) => void): (() => void) => {
    const stop = handlers.add(handler)
    if (last) handler(last)
    return stop
  }
}

export function relayWhatsApp({ subscribe }: TypedChannels) {
  const qrHandlers = new Listeners<[string]>()
  const statusHandlers = new Listeners<[WhatsAppStatus]>()
  let qrCode: string | null = null
  let status: WhatsAppStatus | null = null
  subscribe('whatsapp:qr-update')((code) => {
    qrCode = code
    qrHandlers.emit(code)
  })
  subscribe('whatsapp:status-change')((next) => {
    status = next
    // A code from before the disconnection is no longer replayed. After code 'A' and then
    // 'disconnected', a new `onQrCode` handler hears nothing until the next code, while a new
    // status handler is told 'disconnected'.
    if (next === 'disconnected') qrCode = null
    statusHandlers.emit(next)
  })
  return {
    onQrCode(handler: (code: string) => void) {
      const stop = qrHandlers.add(handler)
      if (qrCode !== null) handler(qrCode)
      return stop
    },
    onStatusChange(handler: (next: WhatsAppStatus) => void) {
      const stop = statusHandlers.add(handler)
      if (status !== null) handler(status)
      return stop
    },
  }
}

/** Replays the update state to late subscribers, and logs each delivery to the updater log. */
export function relayUpdates({ subscribe, send }: TypedChannels) {
  const log = send('updater:log')
  let available: { version: string } | null = null
  let ready = false
  let installing = false
  subscribe('desktop:update-available')((update) => {
    log('bridge received update-available', update)
    available = update
    // Both flags belong to the previous update. If one version was ready and another becomes
    // available, a new `onUpdateReady` handler waits until the host reports ready again.
    ready = installing = false
  })
  subscribe('desktop:update-ready')(() => {
    log('bridge received update-ready')
    ready = true
    installing = false
  })
  subscribe('desktop:update-installing')(() => {
    log('bridge received update-installing')
    // `ready` stays set, so a page that subscribes during the installation gets both the ready and
    // the installing replay.
    installing = true
  })
  return {
    onUpdateAvailable(handler: (update: { version: string }) => void) {
      log('page listens for update-available', { cached: available })
      if (available) {
        log('bridge replays update-available', available)
        handler(available)
      }
      // The replay and this subscription run in the same turn, so no push can fall between them.
      return subscribe('desktop:update-available')((update) => {
        log('bridge forwards update-available', update)
        handler(update)
      })
    },
    onUpdateReady(handler: () => void) {
      log('page listens for update-ready', { cached: ready })
      if (ready) {
        log('bridge replays update-ready')
        handler()
      }
      return subscribe('desktop:update-ready')(() => {
        log('bridge forwards update-ready')
        handler()
      })
    },
    onUpdateInstalling(handler: () => void) {
      if (installing) {
        log('bridge replays update-installing')
        handler()
      }
      return subscribe('desktop:update-installing')(() => {
        log('bridge forwards update-installing')
        handler()
      })
    },
    onUpdateProgress: subscribe('desktop:update-progress'),
  }
}

/** Replays the latest sync status of every session to a new subscriber. */
export function relaySyncStatus({ subscribe }: TypedChannels) {
  // One entry per session, and a newer status replaces the older. After a:1, b:1, a:2, a new
  // subscriber gets a:2, then b:1, because a replaced entry keeps its place.
  const latest = new Map<NativeSessionEvent['localSessionId'], SessionSyncStatus>()
  subscribe('native-session:sync-status')((status) => void latest.set(status.localSessionId, status))
  return (handler: (status: SessionSyncStatus) => void): (() => void) => {
    const stop = subscribe('native-session:sync-status')(handler)
    for (const status of Array.from(latest.values())) handler(status)
    return stop
  }
}
