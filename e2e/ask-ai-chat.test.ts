import { expect, it, onTestFinished } from 'vitest'
import type { ReplyScript } from '@services/agent/turn.ts'
import type { BridgeObjects } from '../host/bridge/contract.ts'
import { openAppWithAssistant } from './harness/ask-ai.ts'
import { recordSpeech } from './harness/consultation.ts'
import { until } from './harness/until.ts'
import { workspaceOf } from './harness/workspace.ts'

/**
 * A global of the page, so it can be used only inside `evaluate`.
 */
declare const pageStorageApi: BridgeObjects['pageStorageApi']

const saying =
  (text: string): ReplyScript =>
  (turn) =>
    turn.say(text)

it('resumes the chat after a reload, and retries a reply that a dropped connection cut off', async () => {
  const { page, agent, askAi, services } = await openAppWithAssistant()
  await askAi.open()
  agent.replyWith(saying('Five days.'))
  await askAi.ask('How long has he had the cough?')
  await askAi.panel.getByText('Five days.').waitFor()
  // This is the first and so far the sole session. The last line of the test checks that it is
  // still the sole one.
  const [conversation] = agent.sessions.values()
  expect(conversation?.context).toMatchObject({
    patient: { name: 'Ravi Sample' },
    transcript: expect.stringContaining('cough') as string,
  })
  // A logged request without a status has no answer yet. Reloading before the answer could lose
  // the id that the chat is restored from.
  await until('the conversation id to be saved', () =>
    services.log.some(
      ({ method, body, status }) => method === 'PATCH' && body.includes(conversation!.id) && status,
    ),
  )

  // Without the page's own copy, the chat can only be restored from the id stored with the session on the server
  await page.reload()
  // Clearing waits for `pagehide`, so that what the page writes to these keys before it goes away
  // is removed too.
  await page.evaluate(() => {
    addEventListener('pagehide', () =>
      Object.keys(pageStorageApi.initial).forEach((key) => pageStorageApi.write(key, null)),
    )
  })
  await page.reload()
  await askAi.open()
  expect(await askAi.questions()).toEqual(['How long has he had the cough?'])
  expect(await askAi.answers()).toEqual(['Five days.'])

  // The first script stops halfway and stays open to be cut, and the second answers the retry.
  agent.replyWith((turn) => {
    turn.say('Give 650 mg up to')
    return turn.stall()
  }, saying('Give 650 mg up to three times a day.'))
  await askAi.ask('What about paracetamol?')
  // The cut must hit a reply that has begun, so its first words are awaited.
  await askAi.panel.getByText('Give 650 mg up to').waitFor()
  agent.sockets.cut()
  await askAi.panel.getByRole('alert').getByText('Response interrupted').waitFor()
  await askAi.button('Retry').click()
  await askAi.panel.getByText('three times a day.').waitFor()

  expect(await askAi.questions()).toEqual(['How long has he had the cough?', 'What about paracetamol?'])
  // Two answers, not three: the full reply takes the place of the interrupted one.
  expect(await askAi.answers()).toEqual(['Five days.', 'Give 650 mg up to three times a day.'])
  expect(await askAi.panel.getByRole('alert').count()).toBe(0)
  expect(agent.sessions.size).toBe(1)
})

it('tells the assistant of an allergy in the context even if its open tab does not show it', async () => {
  const { page, agent, askAi, services } = await openAppWithAssistant()
  const { tab, note, footer } = workspaceOf(page)
  await tab('Session Context').click()
  await note.click()
  await page.keyboard.type('Allergic to penicillin')
  await tab('Transcript').click()
  await tab('Session Context').click()
  await footer.getByText('Saved').waitFor()
  await askAi.open()
  // The reply is the tool's raw result, so the panel shows exactly what the assistant was told. It
  // is queued twice, once for each question below.
  const sayContext: ReplyScript = async (turn) =>
    turn.say(JSON.stringify((await turn.callTool('get_patient_context')).structuredContent))
  agent.replyWith(sayContext, sayContext)

  // It is changed at another computer
  const { body } = services.log.findLast(({ path }) => path.endsWith('/documents?tiptap_json=true'))!
  // Saving takes two steps: this request returns an upload address, and the content then goes
  // there as base64.
  const saved = await fetch(`${services.url}/voice/api/v1/documents?tiptap_json=true`, {
    method: 'POST',
    headers: { authorization: 'Bearer access' },
    body: body.replace('penicillin', 'penicillin and latex'),
  })
  const { data } = (await saved.json()) as { data: { presigned_url: string } }
  await fetch(data.presigned_url, { method: 'PUT', body: btoa('Allergic to penicillin and latex') })
  await askAi.ask('Any allergies?')
  await askAi.panel.getByText(/Allergic to penicillin and latex/).waitFor()

  await tab('Transcript').click()
  // The saved text now fails to load, and the doctor types into the editor regardless. The answer
  // must hold both the saved allergy and the new words.
  services.fail({ path: '/documents', status: 503 })
  await tab('Session Context').click()
  await page.getByText('The saved context could not be loaded').waitFor()
  await note.click()
  await page.keyboard.type('On warfarin')
  await askAi.ask('May I give amoxicillin?')
  await askAi.panel.getByText(/Allergic to penicillin.*On warfarin/).waitFor()
})

it('keeps a chat and a running dictation with their own patient', async () => {
  const { microphone, remove } = recordSpeech()
  onTestFinished(remove)
  const { page, agent, askAi } = await openAppWithAssistant({ microphone })
  const { press } = workspaceOf(page)
  // Lists the patients in the order in which the chats were created.
  const contexts = () => Array.from(agent.sessions.values(), ({ context }) => context['patient'])
  await askAi.open()
  agent.replyWith(saying('Penicillin.'))
  await askAi.ask('What is he allergic to?')
  await askAi.panel.getByText('Penicillin.').waitFor()

  await page.getByRole('button', { name: 'Edit patient details' }).click()
  await press('Unlink patient')
  // Unlinking starts another chat instead of changing the first, whose patient must stay as it
  // was.
  await until('a second chat', () => agent.sessions.size === 2)
  await askAi.panel.locator('[data-connected=true]').waitFor()
  expect(contexts()).toMatchObject([{ name: 'Ravi Sample' }, null])
  expect(await askAi.answers()).toEqual([])

  agent.replyWith(saying('Heard.'))
  await askAi.button('Dictate').click()
  await askAi.panel.getByPlaceholder('Listening…').waitFor()
  // A recording needs some length to hold any sound
  await page.waitForTimeout(1000)
  await page.getByRole('button', { name: /expand/i }).click()
  await page.getByRole('button', { name: /^New session$/i }).click()
  // The dictation began in the second chat, so that one is kept at hand before the new session
  // adds another.
  const dictatedTo = [...agent.sessions.values()][1]!
  await until('the dictation to arrive', () => dictatedTo.messages.length > 0)
  await askAi.panel.locator('[data-connected=true]').waitFor()
  // The old chat's socket has to outlive the switch until the dictation is delivered. Afterwards
  // the new chat's socket is the one left.
  await until('the old socket to close', () => agent.sockets.openCount === 1)
  expect(await askAi.questions()).toEqual([])

  // The shortcut closes the panel from within the question box, and focus must move to the button
  // that opens it.
  await askAi.composer.press('Control+i')
  await page.getByRole('button', { name: 'Ask AI', exact: true }).and(page.locator(':focus')).waitFor()
})
