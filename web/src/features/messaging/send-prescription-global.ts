import { useEffect } from 'react'
import type { sendPrescriptionViaWhatsApp } from './auto-send/send-prescription'

declare global {
  interface Window {
    __sendPrescription?: typeof sendPrescriptionViaWhatsApp
  }
}

/** Exposes a global function that lets code outside the application send an appointment's prescription. */
export function SendPrescriptionGlobal() {
  useEffect(offerSendPrescription, [])
  return null
}

function offerSendPrescription(): () => void {
  window.__sendPrescription = async (...request) =>
    (await import('./auto-send/send-prescription')).sendPrescriptionViaWhatsApp(...request)
  return () => delete window.__sendPrescription
}
