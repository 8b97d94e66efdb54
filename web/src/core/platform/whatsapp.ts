/*
 * Passes calls on to the desktop host's `whatsappApi` and supplies a substitute result wherever
 * the host lacks that member, so callers need no check of their own.
 */
import type { WhatsAppDocument, WhatsAppStatus } from '@bridge/contract.ts'
import { hostMember, nothing } from './bridge'

/** The doctor's own WhatsApp, linked to this computer. */
export interface WhatsAppAdapter {
  connect(): Promise<void>
  disconnect(): Promise<void>
  getStatus(): Promise<{ status: WhatsAppStatus; phoneNumber?: string }>
  sendDocument(document: WhatsAppDocument): Promise<{ success: boolean; error?: string }>
  /** Both subscriptions replay the latest value, if there is one. */
  onQrCode(handler: (code: string) => void): () => void
  onStatusChange(handler: (status: WhatsAppStatus) => void): () => void
}

export const whatsapp: WhatsAppAdapter = {
  // Also resolves when there is no host, so a resolved promise doesn't prove a link; `getStatus`
  // tells.
  async connect() {
    await hostMember('whatsappApi', 'connect')?.()
  },
  async disconnect() {
    await hostMember('whatsappApi', 'disconnect')?.()
  },
  async getStatus() {
    const result = await hostMember('whatsappApi', 'getStatus')?.()
    if (!result) return { status: 'disconnected' }
    const { status, phoneNumber } = result
    // The key is left out, not set to undefined.
    return phoneNumber === undefined ? { status } : { status, phoneNumber }
  },
  async sendDocument(document) {
    const send = hostMember('whatsappApi', 'sendDocument')
    // A missing host becomes a failed result, but a rejection from the host still reaches the
    // caller.
    return send ? send(document) : { success: false, error: 'WhatsApp is not available' }
  },
  onQrCode: (handler) => hostMember('whatsappApi', 'onQrCode')?.(handler) ?? nothing,
  onStatusChange: (handler) => hostMember('whatsappApi', 'onStatusChange')?.(handler) ?? nothing,
}
