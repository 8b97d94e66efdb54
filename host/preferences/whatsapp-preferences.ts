import type { Listeners } from '../../common/listeners.ts'
import { pushToAllWindows, type HostChannels } from '../bridge/channels.ts'
import type { WhatsAppAutoSendPrefs, WhatsAppStatus } from '../bridge/contract.ts'
import type { SettingsStore } from '../contracts.ts'
import { asRecord } from './lenient.ts'

const key = 'prefs'
const setByHandKey = 'setByHand'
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
 * How prescriptions are sent automatically. The switches follow the connection, except those that the doctor has set
 * by hand: WhatsApp reconnects at every start, which must not turn sending to patients back on.
 */
export function registerWhatsAppPreferences(
  channels: HostChannels,
  store: SettingsStore,
  statusChanged: Listeners<[WhatsAppStatus]>,
): void {
  const stored = () => normalizeWhatsAppAutoSendPrefs(store.get(key))
  const setByHand = () => asRecord(store.get(setByHandKey))

  function update(patch: Record<string, unknown>): WhatsAppAutoSendPrefs {
    const prefs = normalizeWhatsAppAutoSendPrefs({ ...stored(), ...patch })
    store.set(key, prefs)
    pushToAllWindows('desktop:whatsapp-prefs-updated', prefs)
    return prefs
  }

  channels.handle('desktop:whatsapp-auto-send-prefs:get', stored)
  channels.handle('desktop:whatsapp-auto-send-prefs:update', (_page, partial) => {
    const patch = asRecord(partial)
    const chosen = switches.filter((name) => typeof patch[name] === 'boolean')
    if (chosen.length) store.set(setByHandKey, { ...setByHand(), ...allSetTo(chosen, true) })
    return update(patch)
  })
  statusChanged.add((status) => {
    if (status === 'connecting') return
    const following = switches.filter((name) => !setByHand()[name])
    update(allSetTo(following, status === 'connected'))
  })
}

const allSetTo = (names: string[], value: boolean) => Object.fromEntries(names.map((name) => [name, value]))
