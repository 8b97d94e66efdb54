/** The progress of a prescription's delivery, kept in its appointment so that every computer sees it. */
import type { DocumentData } from 'firebase/firestore'
import { fieldText } from '@common/outside-data.ts'
import { singleFlight } from '@common/single-flight.ts'
import { getFirestoreDb } from '@/core/realtime'
import { useAppStore } from '@/core/store'
import { readScribeSessions } from '@/features/recording/engine'

/** Other systems also write "AUTO_SEND", to ask for a send. */
type DeliveryState = 'SENDING' | 'PENDING' | 'FAILED' | 'SENT'

export interface PrescriptionAppointment {
  patient_oid: string
  status: string
  /** ISO-8601. */
  full_date: string | undefined
  pdfUrl: string
  prescription_whatsapp_status: string | undefined
  /** The signed-in doctor's sessions for this appointment. */
  session_ids: string[]
}

export const maySend = (state: string | undefined) =>
  !state || state === 'AUTO_SEND' || state === 'PENDING' || state === 'FAILED'

export function readAppointment(fields: DocumentData): PrescriptionAppointment {
  const date = fields['full_date'] as { toDate?: () => Date } | undefined
  return {
    patient_oid: fieldText(fields['patient_oid']),
    status: fieldText(fields['status']),
    full_date: date?.toDate?.().toISOString(),
    pdfUrl: fieldText(fields['prescription_url']) || fieldText(fields['print_prescription_url']),
    prescription_whatsapp_status: fieldText(fields['prescription_whatsapp_status']) || undefined,
    session_ids: readScribeSessions(fields, useAppStore.getState().loggedInUserDetails?.oid).map(
      ({ txn_id }) => txn_id,
    ),
  }
}

const loadDatabase = singleFlight(async () => {
  const db = await getFirestoreDb()
  const { doc, runTransaction, updateDoc } = await import('firebase/firestore')
  return { db, runTransaction, updateDoc, appointmentRef: (id: string) => doc(db, 'appointments', id) }
})

export async function setPrescriptionWhatsAppStatus(id: string, state: DeliveryState): Promise<void> {
  const { updateDoc, appointmentRef } = await loadDatabase()
  await updateDoc(appointmentRef(id), { prescription_whatsapp_status: state })
}

/**
 * Reads the appointment and, if it matches the predicate, sets its state, in one transaction: of two
 * computers that try at once, only one succeeds. Resolves to the appointment as it was before, or to null if
 * there is none.
 */
export async function setStatusIf(
  id: string,
  state: DeliveryState,
  passes: (appointment: PrescriptionAppointment) => boolean,
): Promise<PrescriptionAppointment | null> {
  const { db, runTransaction, appointmentRef } = await loadDatabase()
  const reference = appointmentRef(id)
  return runTransaction(db, async (transaction) => {
    const fields = (await transaction.get(reference)).data()
    if (!fields) return null
    const appointment = readAppointment(fields)
    if (passes(appointment)) transaction.update(reference, { prescription_whatsapp_status: state })
    return appointment
  })
}
