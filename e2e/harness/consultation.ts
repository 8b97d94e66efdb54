/** A doctor at work: signs in, speaks into the microphone, and reads what the recording service holds. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect } from 'vitest'
import { chromium, type Page } from 'playwright-core'
import { sampleDoctor, type SampleDoctor } from '@services/sample/people.ts'
import { chromiumPath } from '../../dev/shell/browser.ts'
import { writeSpeech } from '../../dev/speech.ts'
import type { Program } from './program.ts'
import { until } from './until.ts'

/** What the recording service shows of a session. */
interface HeldSession {
  id: string
  userStatus: string
  cancelled: boolean
  files: Record<string, number>
  received: { fileName: string }[]
  end: { sent: number; uploaded: number; calls: number } | null
}

/** The newest first. */
export async function heldSessions(servicesUrl: string): Promise<HeldSession[]> {
  return (await (await fetch(`${servicesUrl}/recording-sessions/held`)).json()) as HeldSession[]
}

/** The seconds that a text such as "01:05" on the screen stands for. */
export function secondsIn(text: string | null): number {
  const [, minutes, seconds] = /(\d\d):(\d\d)/.exec(text ?? '') ?? []
  return Number(minutes) * 60 + Number(seconds)
}

/** The service has every second that was spoken, in files without a gap, and was told their number at the end. */
export function expectAllAudio({ files, end }: HeldSession, spokenSeconds: number): void {
  const sizes = Object.values(files)
  expect(new Set(Object.keys(files))).toEqual(new Set(sizes.map((_, index) => `${index + 1}.mp3`)))
  // 16 kB are a second of sound, and the screen rounds.
  expect(sizes.reduce((sum, bytes) => sum + bytes, 0)).toBeGreaterThan((spokenSeconds - 0.5) * 16_000)
  expect(end).toMatchObject({ sent: sizes.length, uploaded: sizes.length })
}

/** A wav file with a spoken consultation, for `startProgram({ microphone })`. */
export function recordSpeech(): { microphone: string; remove: () => void } {
  const folder = mkdtempSync(join(tmpdir(), 'nalvoscribe-speech-'))
  const microphone = join(folder, 'speech.wav')
  writeSpeech(microphone)
  return { microphone, remove: () => rmSync(folder, { recursive: true, force: true }) }
}

export const applicationPage = (program: Program): Promise<Page> =>
  program.page((url) => url.startsWith('http://127.0.0.1'))

/** With the doctor's own browser, beside the program. */
export async function signIn(program: Program, doctor: SampleDoctor = sampleDoctor): Promise<void> {
  const loginPage = await program.page((url) => url.startsWith('file:'))
  const openedBefore = (await program.call('desk')).opened.length
  await loginPage.getByRole('button', { name: 'Login with Nalvo' }).click()
  const url = await until('the browser', async () => (await program.call('desk')).opened[openedBefore])
  const browser = await chromium.launch({
    executablePath: chromiumPath(),
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
  })
  try {
    const page = await browser.newPage()
    await page.goto(url)
    await page.getByLabel(doctor.firstName).check()
    await page.getByLabel('Password').fill('any')
    const returned = page.waitForRequest((request) => request.url().includes('/auth-success?'))
    await page.getByRole('button', { name: 'Sign in' }).click()
    await returned
    await applicationPage(program)
  } finally {
    await browser.close()
  }
}
