import { rmSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { onTestFinished } from 'vitest'
import { applicationPage } from './consultation.ts'
import { startProgram, type Program, type ProgramOptions } from './program.ts'
import { signedInFolder } from './signed-in.ts'

/**
 * Opens the application for one test with the first sample doctor signed in, and cleans up when the test ends:
 *
 *     const { page, services } = await openApp()
 */
export async function openApp(
  options: ProgramOptions = {},
): Promise<{ program: Program; page: Page; services: Program['services'] }> {
  const userData = options.userData ?? signedInFolder()
  const program = await startProgram({ ...options, userData })
  onTestFinished(async () => {
    await program.stop()
    if (!options.userData) rmSync(userData, { recursive: true, force: true, maxRetries: 10 })
  })
  const page = await applicationPage(program)
  // The window's minimum size. A headless screen is smaller than that.
  await page.setViewportSize({ width: 1024, height: 660 })
  return { program, page, services: program.services }
}

/** The host doesn't know that a headless page has the focus until the page gets it. */
export const bringForward = (page: Page) => page.evaluate(() => window.dispatchEvent(new Event('focus')))
