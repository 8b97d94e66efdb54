/** Helpers for a consultation: sign in, feed the microphone, and read what the recording service has stored. */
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

/** A session as the recording service reports it. */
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

/** Converts an on-screen time such as "01:05" to seconds. */
export function secondsIn(text: string | null): number {
  const [, minutes, seconds] = /(\d\d):(\d\d)/.exec(text ?? '') ?? []
  return Number(minutes) * 60 + Number(seconds)
}

/** Waits until the running recording has this length. Returns the seconds that its timer shows. */
export const recordedSeconds = (page: Page, least: number): Promise<number> =>
  until(`${least} seconds of speech`, async () => {
    const seconds = secondsIn(await page.getByRole('timer').textContent())
    return seconds >= least && seconds
  })

/** Waits until nothing keeps the page from being left, such as a save. */
export const untilFreeToLeave = (page: Page): Promise<boolean> =>
  until('the page to be free to leave', () =>
    page.evaluate(() => dispatchEvent(new Event('beforeunload', { cancelable: true }))),
  )

/** Asserts that the service has all the audio, in consecutively numbered files, and got the right count at the end. */
export function expectAllAudio({ files, end }: HeldSession, spokenSeconds: number): void {
  const sizes = Object.values(files)
  expect(new Set(Object.keys(files))).toEqual(new Set(sizes.map((_, index) => `${index + 1}.mp3`)))
  // One second of audio is 16 kB, and the timer on screen is rounded.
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

/** Signs in through a separate browser, as the doctor would. */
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
