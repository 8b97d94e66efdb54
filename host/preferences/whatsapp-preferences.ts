import { pushToAllWindows, type HostChannels } from '../bridge/channels.ts'
import type { WhatsAppAutoSendPrefs } from '../bridge/contract.ts'
import type { SettingsStore } from '../contracts.ts'
import { asRecord } from './lenient.ts'

const key = 'prefs'

export function normalizeWhatsAppAutoSendPrefs(value: unknown): WhatsAppAutoSendPrefs {
  const given = asRecord(value)
  const flag = (name: string) => (typeof given[name] === 'boolean' ? given[name] : true)
  const rate = given['auto_send_rate_limit']
  return {
    send_via_linked_device: flag('send_via_linked_device'),
    auto_send_rate_limit:
      typeof rate === 'number' && !Number.isNaN(rate) ? Math.min(5, Math.max(1, Math.round(rate))) : 1,
    allow_partner_emr_auto_send: flag('allow_partner_emr_auto_send'),
  }
}

/** How prescriptions are sent by themselves. */
export function registerWhatsAppPreferences(channels: HostChannels, store: SettingsStore): void {
  const stored = () => normalizeWhatsAppAutoSendPrefs(store.get(key))
  channels.handle('desktop:whatsapp-auto-send-prefs:get', stored)
  channels.handle('desktop:whatsapp-auto-send-prefs:update', (_page, partial) => {
    const prefs = normalizeWhatsAppAutoSendPrefs({ ...stored(), ...asRecord(partial) })
    store.set(key, prefs)
    pushToAllWindows('desktop:whatsapp-prefs-updated', prefs)
    return prefs
  })
}
