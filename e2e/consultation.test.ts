import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import {
  applicationPage,
  expectAllAudio,
  heldSessions,
  recordSpeech,
  secondsIn,
  signIn,
} from './harness/consultation.ts'
import { startProgram } from './harness/program.ts'
import { until } from './harness/until.ts'

it('a doctor signs in, records a consultation, and gets its transcript and notes', async () => {
  const speech = recordSpeech()
  const program = await startProgram({ microphone: speech.microphone })
  const { url } = program.services
  // Fetches at each call, so it can be polled. The newest session comes first, and that is the one
  // recorded here.
  const held = async () => (await heldSessions(url))[0]!
  try {
    await signIn(program)
    const page = await applicationPage(program)
    const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
    await press('New Session')
    await press('Start transcribing')
    await page.getByText('Recording in progress').waitFor()

    const duration = page.getByRole('timer')
    const bars = page.locator('header span[style*="height"]')
    // Without any bars, Math.max gives -Infinity, so the wait below goes on.
    const tallest = () =>
      bars.evaluateAll((spans) => Math.max(...spans.map((span) => span.getBoundingClientRect().height)))
    await until('the level of the voice', async () => (await tallest()) > 8)
    await until(
      'the first file, while the doctor still speaks',
      async () => (await held()).files['1.mp3'],
      40_000,
    )

    await press('Pause')
    await page.getByText('Recording paused').waitFor()
    const paused = await duration.textContent()
    // Longer than one step of the timer, so a timer that still ran would show another text.
    await page.waitForTimeout(1500)
    expect(await duration.textContent()).toBe(paused)
    await press('Resume')
    // The difference must exceed 2: paused at 00:41, the timer has to reach 00:44.
    await until(
      'the duration to go on',
      async () => secondsIn(await duration.textContent()) > secondsIn(paused) + 2,
    )
    await press('End session')

    await page.getByText('Session complete').waitFor()
    await page.getByRole('heading', { name: 'Diagnosis' }).waitFor()
    await expect
      .poll(() => page.getByRole('combobox', { name: 'Medicine' }).first().inputValue())
      .toContain('Paracetamol')
    const saved = (method: string, part: string) =>
      until('the saved note', () =>
        program.services.log.find(
          (one) => one.method === method && one.path.includes(part) && one.status === 200,
        ),
      )
    expect((await saved('POST', '/documents?tiptap_json=true')).body).toContain('medicationTable')
    expect(atob((await saved('PUT', '/documents-storage/')).body)).toContain('### Diagnosis')
    await page.getByRole('tab', { name: 'Transcript' }).click()
    await page.getByText('What brings you in today?').waitFor()
    const session = await held()
    expectAllAudio(
      session,
      secondsIn(await page.getByRole('button', { name: 'Download recording' }).textContent()),
    )
    const received = session.received.map(({ fileName }) => fileName)
    expect(received.length).toBeGreaterThan(1)
    // Compares by position, unlike the sets in expectAllAudio: 1.mp3, 2.mp3, 2.mp3 would fail at
    // the third entry.
    expect(received).toEqual(received.map((_, index) => `${index + 1}.mp3`))
    expect(session.end?.calls).toBe(1)
    expect((await program.call('desk')).notifications).toEqual([
      { title: 'Analysis Complete', body: 'Your session notes are ready to review.' },
    ])

    const localCopies = () =>
      readdirSync(join(program.userData, 'file-storage')).filter((folder) => folder.startsWith('sc-'))
    // Without this check, the wait after logout could pass because there never was a copy.
    expect(localCopies()).toHaveLength(1)
    await program.call('pressMenu', 'Logout')
    await until('the copies of sent audio to go with the doctor', () => localCopies().length === 0)
  } finally {
    await program.stop()
    speech.remove()
  }
})
