import { vi } from 'vitest'
import type { WhatsAppDocument } from '@bridge/contract.ts'

/** The host's WhatsApp, connected. Import this first: the platform looks for the bridge when it loads. */
export const whatsappApi = {
  getStatus: vi.fn(async () => ({ status: 'connected' })),
  sendDocument: vi.fn(async (_document: WhatsAppDocument): Promise<object> => ({ success: true })),
}
Object.assign(window, { whatsappApi })

export function setDailyCount(count: number, doctor = 'default'): void {
  const date = new Date().toLocaleDateString('sv')
  localStorage.setItem(`whatsapp_rx_daily_sends:${doctor}`, JSON.stringify({ date, count }))
}
