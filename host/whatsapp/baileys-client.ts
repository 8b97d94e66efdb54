import { join } from 'node:path'
import type * as Baileys from 'baileys'
import { powerMonitor } from 'electron'
import { sleep } from '../../common/sleep.ts'
import type { LinkedDevice, LinkedDeviceClient, LinkedDeviceEvents } from './linked-device.ts'
import { createSealedFolder, type SealedFolder } from './sealed-folder.ts'

const credentials = 'creds'
const deviceName = 'NalvoScribe'
const lookupLimitMs = 10_000
const answerLimitMs = 5000

/** The library's log lines contain patients' phone numbers, so they are dropped. */
const silentLogger = {
  level: 'silent',
  child: () => silentLogger,
  trace() {},
  debug() {},
  info() {},
  warn() {},
  error() {},
}

export function createLinkedDeviceClient(userData: string): LinkedDeviceClient {
  const pairing = createSealedFolder(join(userData, 'whatsapp-auth'))
  /**
   * A phone that can't decrypt a message asks for it again, and shows "Waiting for this message" until it comes. The
   * library forgets it after five minutes, but many phones are offline for longer.
   */
  const sentMessages = new Map<string, Baileys.proto.IMessage>()

  async function openPairing(library: typeof Baileys) {
    let folder = await pairing.open()
    const stored = await folder.read(credentials)
    if (!stored && folder.exists(credentials)) {
      // Encrypted by another user or machine, so the whole pairing is unusable
      await pairing.remove()
      folder = await pairing.open()
    }
    const { initAuthCreds, BufferJSON } = library
    const creds = stored
      ? (JSON.parse(stored, BufferJSON.reviver) as Baileys.AuthenticationCreds)
      : initAuthCreds()
    return {
      state: { creds, keys: createKeyStore(library, folder) },
      save: () => folder.write({ [credentials]: JSON.stringify(creds, BufferJSON.replacer) }),
    }
  }

  async function connect(events: LinkedDeviceEvents): Promise<LinkedDevice> {
    // Loaded lazily: it is the largest library of the host, and many doctors never link a phone
    const library = await import('baileys')
    const { state, save } = await openPairing(library)
    const version = await latestVersion(library)
    const socket = library.makeWASocket({
      auth: state,
      browser: [deviceName, deviceName, deviceName],
      ...(version && { version }),
      logger: silentLogger,
      syncFullHistory: false,
      markOnlineOnConnect: false,
      getMessage: async ({ id }) => sentMessages.get(id ?? ''),
    })
    // After a sleep, the library can take a minute to notice that the connection is lost
    const connectAgain = () => {
      events.closed(false)
      void socket.end(undefined)
    }
    powerMonitor.on('resume', connectAgain)
    socket.ev.on('creds.update', () => void save())
    socket.ev.on('connection.update', ({ qr, connection, lastDisconnect }) => {
      if (qr) events.qrCode(qr)
      if (connection === 'open') events.opened(phoneNumberOf(socket.user?.id))
      if (connection !== 'close') return
      powerMonitor.off('resume', connectAgain)
      const status = (lastDisconnect?.error as { output?: { statusCode?: number } } | undefined)?.output
        ?.statusCode
      events.closed(status === library.DisconnectReason.loggedOut)
    })
    return {
      async sendPdf(phoneDigits, { data, fileName, caption }) {
        const lookup = socket.onWhatsApp(`${phoneDigits}@s.whatsapp.net`)
        const found = await Promise.race([lookup, sleep(lookupLimitMs)])
        if (!found) {
          connectAgain()
          throw new Error('WhatsApp did not answer. Check the connection and send it again.')
        }
        const [recipient] = found
        if (!recipient?.exists) throw new Error('Nobody uses WhatsApp with this number')
        const messageId = library.generateMessageIDV2(socket.user?.id)
        const answer = socket.waitForMessage<Baileys.BinaryNode>(messageId).catch(() => undefined)
        const document = Buffer.from(data)
        const sent = await socket.sendMessage(
          recipient.jid,
          { document, mimetype: 'application/pdf', fileName, ...(caption && { caption }) },
          { messageId },
        )
        if (sent?.message) sentMessages.set(messageId, sent.message)
        // The message has only left this computer, and WhatsApp may refuse it
        if ((await Promise.race([answer, sleep(answerLimitMs)]))?.attrs['error'])
          throw new Error(
            'WhatsApp refused the message. Open WhatsApp on your phone to see whether your account is restricted.',
          )
      },
      logOut: () => socket.logout(),
      end: () => void socket.end(undefined),
    }
  }

  return { pairing: { exists: () => pairing.exists(credentials), forget: () => pairing.remove() }, connect }
}

function createKeyStore({ BufferJSON, proto }: typeof Baileys, folder: SealedFolder): Baileys.SignalKeyStore {
  return {
    async get(type, ids) {
      const values = await Promise.all(
        ids.map(async (id) => {
          const text = await folder.read(`${type}-${id}`)
          const value: unknown = text && JSON.parse(text, BufferJSON.reviver)
          if (type !== 'app-state-sync-key' || !value) return [id, value]
          return [id, proto.Message.AppStateSyncKeyData.fromObject(value)]
        }),
      )
      return Object.fromEntries(values) as Record<string, Baileys.SignalDataTypeMap[typeof type]>
    },
    set(data) {
      const files = Object.entries(data).flatMap(([type, values]) =>
        Object.entries(values).map(([id, value]) => [
          `${type}-${id}`,
          value ? JSON.stringify(value, BufferJSON.replacer) : null,
        ]),
      )
      return folder.write(Object.fromEntries(files) as Record<string, string | null>)
    },
  }
}

/** WhatsApp rejects outdated protocol versions. Null falls back to the library's built-in one. */
async function latestVersion({ fetchLatestWaWebVersion }: typeof Baileys): Promise<Baileys.WAVersion | null> {
  const { version, isLatest, ...failed } = await fetchLatestWaWebVersion()
  if (isLatest) return version
  console.warn('[whatsappManager] failed to fetch latest version, using default:', failed)
  return null
}

const phoneNumberOf = (userId: string | undefined) => (userId ? `+${userId.split(/[:@]/)[0]}` : null)
