import type { WhatsAppAutoSendPrefs } from '@bridge/contract.ts'
import { getPlatform } from '@/core/platform'
import { useAppStore } from '@/core/store'
import { maySend, setStatusIf } from './appointment-delivery'
import { sendPrescriptionViaWhatsApp } from './send-prescription'

const RATE_WINDOW_MS = 60_000

// Outside the watcher, so that remounting it does not reset the rate limit.
const inFlight = new Set<string>()
let startTimes: number[] = []

/** Sends one appointment's prescription if the preferences allow it. Beyond the rate limit it is marked PENDING. */
export async function sendAutomatically(id: string, prefs: WhatsAppAutoSendPrefs | null): Promise<void> {
  if (!prefs?.allow_partner_emr_auto_send || inFlight.has(id)) return
  const now = performance.now()
  startTimes = startTimes.filter((time) => now - time < RATE_WINDOW_MS)
  inFlight.add(id)
  try {
    if (startTimes.length >= prefs.auto_send_rate_limit) {
      // Another computer may have sent it meanwhile; PENDING over SENT would let it go out again.
      await setStatusIf(id, 'PENDING', (appointment) => maySend(appointment.prescription_whatsapp_status))
      return
    }
    startTimes.push(now)
    const { s, fn, mn, ln } = useAppStore.getState().loggedInUserDetails ?? {}
    const result = await sendPrescriptionViaWhatsApp(id, {
      doctorName: [s, fn, mn, ln].filter(Boolean).join(' '),
    })
    if (!result.success) return
    const body = `Prescription sent to ${result.patientName ?? 'patient'}`
    await getPlatform().notifier.show('Prescription Sent', { body })
  } catch (error) {
    console.error('[RxAutoSend] send failed:', error)
  } finally {
    inFlight.delete(id)
  }
}
