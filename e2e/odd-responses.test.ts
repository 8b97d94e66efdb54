/*
 * Feeds the app answers that have status 200 but not the expected content, and checks that it
 * treats them as failures. First a session arrives with null for its documents, then saving and
 * publishing get a web page in place of JSON. The app may neither start a new run for the missing
 * notes nor claim that something was saved or published.
 */
import { expect, it } from 'vitest'
import { pastSessions } from '@services/sample/past-sessions.ts'
import { openApp } from './harness/app.ts'
import { until } from './harness/until.ts'
import { workspaceOf } from './harness/workspace.ts'

const webPage = { status: 200, body: '<!doctype html><title>Please log in to the hospital network</title>' }

it('takes a session without its notes, and a web page in place of a response, for failed requests', async () => {
  const { page, program, services } = await openApp()
  const { press, tab, note, footer } = workspaceOf(page)
  await tab('Clinical Notes').waitFor()
  const { id } = pastSessions[0]!
  const requestsTo = (part: string) => services.log.filter(({ path }) => path.includes(part)).length

  const { path, headers } = services.log.findLast(({ path }) => path.includes(`/sessions/${id}?`))!
  // Repeats the app's own request with its headers, so that the altered answer differs from the
  // real one in nothing but the documents.
  const details = (await (await fetch(services.url + path, { headers })).json()) as { data: object }
  services.fail({ path, status: 200, body: { ...details, data: { ...details.data, documents: null } } })
  await page.reload()
  // The app's first request and the fetch above make 2, so a third one shows that the reload got
  // the altered answer.
  await until('the incomplete details', () => requestsTo(path) > 2)
  services.clearFaults()
  await page.reload()
  await note.getByText('Gargle with warm salt water').click()
  expect(requestsTo('/agent/runs/')).toBe(0)

  services.fail({ method: 'POST', path: '/documents', ...webPage })
  await page.keyboard.press('End')
  await page.keyboard.type(' twice a day')
  await tab('Transcript').click()
  // Leaving the tab and coming back gets the typed text saved without a wait for a pause.
  await tab('Clinical Notes').click()
  await footer.getByText('Failed to save').waitFor()
  services.clearFaults()
  services.fail({ method: 'POST', path: '/publish', ...webPage })
  await press('Review & publish')
  await press('Publish')
  await page.getByText("The server couldn't save this document.").waitFor()
  expect(await footer.getByText('Published').count()).toBe(0)
  services.clearFaults()
  await program.call('pressTray', 'Start New Session')
  // The doctor is in another session by now, so the message has to name the patient.
  await page.getByText(`${pastSessions[0]!.patient.name}: Couldn't publish Clinical Notes`).waitFor()
})
