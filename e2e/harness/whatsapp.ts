/*
 * Clicks through the doctor's settings until a WhatsApp phone is linked. The phone's scan is a
 * call to the program, which has to come after the QR code is on screen; the closed dialog and the
 * phone's number then show that the link was made.
 */
import type { Page } from 'playwright-core'
import type { Program } from './program.ts'
import { workspaceOf } from './workspace.ts'

/** Goes from the settings' "Connect now" to a linked phone. */
export async function linkPhone(page: Page, program: Program): Promise<void> {
  const { press } = workspaceOf(page)
  await openWidgetSettings(page)
  await page.getByRole('dialog').getByRole('button', { name: 'Connect now' }).click()
  await page.getByRole('dialog', { name: 'Connect WhatsApp' }).waitFor()
  await press('Enable')
  await page.getByRole('img', { name: 'WhatsApp QR code' }).waitFor()
  await program.call('scanWhatsAppCode')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.getByText('+919800000001').waitFor()
}

/**
 * The name must be the button's full label, as press matches exactly.
 */
export async function openWidgetSettings(page: Page, doctor = 'Dr. Asha Sample'): Promise<void> {
  const { press } = workspaceOf(page)
  await press(doctor)
  await press('User Defaults')
  await press('Desktop Widget')
}
