import { pushToAllWindows, type HostChannels } from '../bridge/channels.ts'
import type { WhatsAppAutoSendPrefs } from '../bridge/contract.ts'
import type { SettingsStore } from '../contracts.ts'
import type { WhatsApp } from '../whatsapp/whatsapp.ts'
import { asRecord } from './lenient.ts'

const key = 'prefs'
const setByHandKey = 'setByHand'
const linkedByKey = 'linkedBy'
/** The preferences of doctors who have not linked the phone themselves. */
const othersKey = 'others'
const switches = ['send_via_linked_device', 'allow_partner_emr_auto_send']

export function normalizeWhatsAppAutoSendPrefs(value: unknown): WhatsAppAutoSendPrefs {
  const fields = asRecord(value)
  const flag = (name: string) => (typeof fields[name] === 'boolean' ? fields[name] : true)
  const rate = fields['auto_send_rate_limit']
  return {
    send_via_linked_device: flag('send_via_linked_device'),
    auto_send_rate_limit:
      typeof rate === 'number' && !Number.isNaN(rate) ? Math.min(5, Math.max(1, Math.round(rate))) : 1,
    allow_partner_emr_auto_send: flag('allow_partner_emr_auto_send'),
  }
}

/**
 * How prescriptions are sent automatically. For the doctor who linked the phone, the switches follow the connection,
 * except those set by hand: WhatsApp reconnects at every start, which must not turn sending to patients back on. For
 * any other doctor they start off, since the patients would hear from a colleague's phone.
 */
export function registerWhatsAppPreferences(options: {
  channels: HostChannels
  store: SettingsStore
  whatsApp: Pick<WhatsApp, 'linked' | 'statusChanged'>
  /** The signed-in doctor, or an empty string. */
  doctorId: () => string
}): void {
  const { channels, store, whatsApp, doctorId } = options
  // Earlier versions did not record who had linked the phone.
  if (store.get(linkedByKey) === undefined) store.set(linkedByKey, doctorId())

  const hasLinked = () => store.get(linkedByKey) === doctorId()
  const setByHand = () => asRecord(store.get(setByHandKey))
  const others = () => asRecord(store.get(othersKey))
  const stored = () =>
    normalizeWhatsAppAutoSendPrefs(
      hasLinked() ? store.get(key) : (others()[doctorId()] ?? allSetTo(switches, false)),
    )
  const tellPages = () => pushToAllWindows('desktop:whatsapp-prefs-updated', stored())

  channels.handle('desktop:whatsapp-auto-send-prefs:get', stored)
  channels.handle('desktop:whatsapp-auto-send-prefs:update', (_page, partial) => {
    const patch = asRecord(partial)
    const prefs = normalizeWhatsAppAutoSendPrefs({ ...stored(), ...patch })
    if (hasLinked()) {
      const chosen = switches.filter((name) => typeof patch[name] === 'boolean')
      if (chosen.length) store.set(setByHandKey, { ...setByHand(), ...allSetTo(chosen, true) })
      store.set(key, prefs)
    } else store.set(othersKey, { ...others(), [doctorId()]: prefs })
    tellPages()
    return prefs
  })
  whatsApp.linked.add(() => {
    // It may be another phone than the one that the others agreed to.
    store.delete(othersKey)
    if (!hasLinked()) store.delete(setByHandKey)
    store.set(linkedByKey, doctorId())
  })
  whatsApp.statusChanged.add((status) => {
    if (status === 'connecting') return
    const following = switches.filter((name) => !setByHand()[name])
    const own = { ...asRecord(store.get(key)), ...allSetTo(following, status === 'connected') }
    store.set(key, normalizeWhatsAppAutoSendPrefs(own))
    tellPages()
  })
}

const allSetTo = (names: string[], value: boolean) => Object.fromEntries(names.map((name) => [name, value]))
