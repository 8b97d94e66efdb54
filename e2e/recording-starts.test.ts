/*
 * Runs the whole app against a local clinic and checks that a recording makes exactly one session,
 * with its audio, patient and note context, for nine ways of starting it. The ways form a table of
 * functions that run in order in one window, so what one leaves on screen is where the next
 * begins. The shared loop queues a patient, starts the recording, ends it and then compares the
 * sessions held by the service with those held before. A second test checks that a denied
 * microphone is reported from two different start buttons.
 */
import { expect, it, onTestFinished } from 'vitest'
import { appointmentFor, sampleAppointments } from '@services/sample/appointments.ts'
import { clinicPatients } from '@services/sample/patients.ts'
import { bringForward, openApp } from './harness/app.ts'
import { startClinic } from './harness/clinic.ts'
import { expectAllAudio, heldSessions, recordSpeech, secondsIn } from './harness/consultation.ts'
import { until } from './harness/until.ts'
import { workspaceOf } from './harness/workspace.ts'

it('records one session for the right patient with their context, however a recording starts', async () => {
  const { services, database } = await startClinic()
  const speech = recordSpeech()
  onTestFinished(speech.remove)
  // Nine patients for the nine entries of the table of starts, paired by index. The last entry
  // uses its patient only to prove that the session does not mention them.
  const patients = clinicPatients.slice(20, 29)
  // The sample appointments are emptied first, so the queue and the tray offer just the patient
  // that the loop puts there.
  for (const path of Object.keys(sampleAppointments())) database.put(path, {})
  const { page, program } = await openApp({ services, microphone: speech.microphone })
  const { press, tab, note } = workspaceOf(page)
  const sidebar = page.getByRole('complementary', { name: 'Sidebar' })
  const rowOf = (name: string) => sidebar.getByRole('listitem').filter({ hasText: name }).first()
  const finished = sidebar
    .getByRole('listitem')
    .filter({ has: page.getByRole('img', { name: 'Completed' }) })
    .first()
  const showList = (name: 'Queue' | 'Sessions') => sidebar.getByRole('tab', { name }).click()
  const chip = page.getByRole('button', { name: 'Edit patient details' })
  const startButton = page.getByRole('button', { name: 'Start transcribing' })
  // The double press is deliberate: a second click must not open a second session, which the count
  // of sessions in the loop would reveal.
  const fromCard = (name: string) => rowOf(name).getByRole('button', { name: 'Start recording' }).dblclick()
  const fromTray = (label: string) =>
    until(label, async () => {
      // The menu is read afresh at each attempt, because a new appointment takes time to reach the
      // tray. Nothing is returned until an enabled item begins with the label, and it is pressed
      // in the same attempt.
      const items = (await program.call('desk')).trays[0]?.items ?? []
      const item = items.find((one) => one.label.startsWith(label) && one.enabled)
      if (item) await program.call('pressTray', item.label)
      return item
    })
  async function prepare(name: string): Promise<void> {
    await showList('Queue')
    await rowOf(name).getByText(name).click()
    await chip.getByText(name).waitFor()
    await tab('Session Context').click()
    await note.click()
    // Not saved yet when the recording starts
    await page.keyboard.type(`About ${name}`)
  }
  const prepareAndLeave = async (name: string) => {
    await prepare(name)
    await showList('Sessions')
    await finished.click()
    await page.getByText('Session complete').waitFor()
  }

  /** Each begins where the last one has ended: with the notes of the last patient on screen. */
  const starts: Record<string, (name: string) => Promise<unknown>> = {
    'the card': (name) => showList('Queue').then(() => fromCard(name)),
    'the button, with context': async (name) => {
      await prepare(name)
      await startButton.dblclick()
      // Pressed again just as "End session" takes its place, which a slow computer takes a second to show
      await page.waitForFunction(() => {
        const end = [...document.querySelectorAll('button')].find((one) => one.innerText === 'End session')
        end?.click()
        // When the button is found, the loop below blocks the page for 1.1 seconds right after the
        // click, as a slow computer would. When it isn't, the deadline is the present moment, so
        // the function returns undefined at once and is tried again.
        const shownAt = performance.now() + (end ? 1100 : 0)
        while (performance.now() < shownAt);
        return end
      })
      // This press must be ignored as well. The timer reaching 00:03 shows that the recording
      // outlived both.
      await press('End session')
      await page.getByRole('timer').getByText('00:03').waitFor()
    },
    'the keyboard, with context': (name) => prepare(name).then(() => page.keyboard.press('Alt+s')),
    'the menu, with context': async (name) => {
      await prepare(name)
      await bringForward(page)
      await program.call('pressMenu', 'Start Recording')
    },
    'the card, with context typed earlier': async (name) => {
      await prepareAndLeave(name)
      await showList('Queue')
      await fromCard(name)
    },
    'the tray, with context typed earlier': (name) => prepareAndLeave(name).then(() => fromTray(name)),
    'the history, with context typed earlier': async (name) => {
      await prepareAndLeave(name)
      await rowOf(name).click()
      await startButton.dblclick()
    },
    'the tray, from the templates': (name) => press('Templates').then(() => fromTray(name)),
    'the keyboard, without a patient': () => page.keyboard.press('Alt+n'),
  }

  await tab('Clinical Notes').waitFor()
  for (const [index, [way, start]] of Object.entries(starts).entries()) {
    const { name, oid } = patients[index]!
    // Taken before the start, because sessions from earlier rounds stay with the service.
    const before = await heldSessions(services.url)
    database.put(`appointments/${index}`, appointmentFor(patients[index]!, '8:00', 'CK'))
    await start(name)
    // "End session" ignores a press in the first second in which it is shown
    await page.getByRole('timer').waitFor()
    await page.waitForTimeout(1000)
    const spoken = await until(way, async () => {
      const seconds = secondsIn(await page.getByRole('timer').textContent())
      // Gives false below two seconds, which keeps the wait going, and then the number itself: 1
      // gives false, 2 gives 2. That number is what the audio is measured against.
      return seconds >= 2 && seconds
    })
    await press('End session')
    await page.getByRole('heading', { name: 'Diagnosis' }).waitFor()

    const [session, ...others] = await heldSessions(services.url)
    // The newest session comes first, so the rest must be as many as before. With two held earlier
    // there must now be three: this one and two others.
    expect(others, way).toHaveLength(before.length)
    expectAllAudio(session!, spoken)
    const hasPatient = !way.endsWith('without a patient')
    // Checked in both directions: the patient's id must be in the session, or must be absent when
    // the recording began without a patient.
    expect(JSON.stringify(session).includes(oid), way).toBe(hasPatient)
    expect(await chip.filter({ hasText: name }).isVisible(), way).toBe(hasPatient)
    // The tray lists only the first three
    database.put(`appointments/${index}`, {})
    if (!way.includes('context')) continue
    await tab('Session Context').click()
    await note.getByText(`About ${name}`).waitFor()
  }
})

it('says that the microphone is blocked, whatever should have started the recording', async () => {
  const { page, program } = await openApp({ settings: { platform: 'darwin' } })
  await program.call('setMicrophone', 'denied')
  const { press } = workspaceOf(page)
  const blocked = page.getByText('Microphone access blocked')
  await press('New Session')
  await press('Start transcribing')
  await blocked.waitFor()
  await press('Dismiss')
  // The message has to be gone before the second attempt, or the last wait would be met by the
  // first message.
  await blocked.waitFor({ state: 'detached' })
  await page.getByRole('tab', { name: 'Queue' }).click()
  await page.getByRole('button', { name: 'Start recording' }).first().click()
  await blocked.waitFor()
})
