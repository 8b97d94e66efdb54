// Replaces the host's WhatsApp library when SHELL_WHATSAPP is set, with a fake phone that the test controls. Keys and
// credentials still come from the real library.
import { EventEmitter, once } from 'node:events'
import type * as Baileys from 'baileys'
import { desk } from './desk.ts'

export { BufferJSON, DisconnectReason, generateMessageIDV2, initAuthCreds, proto } from 'baileys'

const user = { id: '919800000001:7@s.whatsapp.net', name: 'Sample Doctor' }
/**
 * Numbers with these endings simulate an unknown recipient, a timeout, a message that WhatsApp refuses, and a phone
 * that could not read the message and asks for it later, when the library has forgotten it.
 */
const unknownNumber = /000$/
const unansweredNumber = /999$/
const refusedNumber = /888$/
const askingNumber = /777$/

export const fetchLatestWaWebVersion = async () => ({ version: [2, 3000, 0], isLatest: true })

export function makeWASocket({ auth, getMessage }: Pick<Baileys.SocketConfig, 'auth' | 'getMessage'>) {
  const ev = new EventEmitter()
  const messages = desk.phone?.messages ?? []
  const update = (change: object) => ev.emit('connection.update', change)
  const open = () => {
    Object.assign(auth.creds, { me: user, registered: true })
    ev.emit('creds.update', {})
    update({ connection: 'open' })
  }
  const hangUp = (statusCode: number) =>
    update({ connection: 'close', lastDisconnect: { error: { output: { statusCode } }, date: new Date() } })
  desk.phone = { scan: open, hangUp, messages }
  const acks = new EventEmitter()
  setTimeout(() => (auth.creds.me ? open() : update({ qr: 'A text for the phone to scan' })), 50)
  return {
    ev,
    user,
    async onWhatsApp(jid: string) {
      const [number = ''] = jid.split('@')
      if (unansweredNumber.test(number)) await once(acks, 'never')
      return [{ jid, exists: !unknownNumber.test(number) }]
    },
    async sendMessage(
      to: string,
      message: { document: Buffer; fileName: string; caption?: string },
      { messageId }: { messageId: string },
    ) {
      const { document, fileName, caption } = message
      const [number = ''] = to.split('@')
      const isRefused = refusedNumber.test(number)
      // One character per byte, so that a test can turn the text back into the PDF
      const arrive = () => messages.push({ to, fileName, caption, text: document.toString('latin1') })
      if (askingNumber.test(number))
        setTimeout(() => void getMessage({ id: messageId }).then((found) => found && arrive()), 100)
      else if (!isRefused) arrive()
      // As in the library, the answer comes after the message counts as sent
      setTimeout(() => acks.emit(messageId, { attrs: isRefused ? { error: '463' } : {} }), 50)
      return { message: { documentMessage: { fileName } } }
    },
    waitForMessage: async (id: string) => ((await once(acks, id)) as unknown[])[0],
    logout: async () => hangUp(401),
    end: async () => hangUp(428),
  }
}
