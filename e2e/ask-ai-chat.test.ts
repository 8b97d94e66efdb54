import { expect, it } from 'vitest'
import type { ReplyScript } from '@services/agent/turn.ts'
import { openAppWithAssistant } from './harness/ask-ai.ts'
import { until } from './harness/until.ts'

const saying =
  (text: string): ReplyScript =>
  (turn) =>
    turn.say(text)

it('resumes the chat after a reload, and retries a reply that a dropped line cut off', async () => {
  const { page, agent, askAi, services } = await openAppWithAssistant()
  await askAi.open()
  agent.replyWith(saying('Five days.'))
  await askAi.ask('How long has he had the cough?')
  await askAi.panel.getByText('Five days.').waitFor()
  const [conversation] = agent.sessions.values()
  expect(conversation?.context).toMatchObject({
    patient: { name: 'Ravi Sample' },
    transcript: expect.stringContaining('cough') as string,
  })
  await until('the conversation id to be saved', () =>
    services.log.some(
      ({ method, body, status }) => method === 'PATCH' && body.includes(conversation!.id) && status,
    ),
  )

  // Without the page's own copy, the chat can only come back by the id that the session has on the server
  await page.addInitScript(() => sessionStorage.clear())
  await page.reload()
  await askAi.open()
  expect(await askAi.questions()).toEqual(['How long has he had the cough?'])
  expect(await askAi.answers()).toEqual(['Five days.'])

  agent.replyWith((turn) => {
    turn.say('Give 650 mg up to')
    return turn.stall()
  }, saying('Give 650 mg up to three times a day.'))
  await askAi.ask('What about paracetamol?')
  await askAi.panel.getByText('Give 650 mg up to').waitFor()
  agent.sockets.cut()
  await askAi.panel.getByRole('alert').getByText('Response interrupted').waitFor()
  await askAi.button('Retry').click()
  await askAi.panel.getByText('three times a day.').waitFor()

  expect(await askAi.questions()).toEqual(['How long has he had the cough?', 'What about paracetamol?'])
  expect(await askAi.answers()).toEqual(['Five days.', 'Give 650 mg up to three times a day.'])
  expect(await askAi.panel.getByRole('alert').count()).toBe(0)
  expect(agent.sessions.size).toBe(1)
})
