// @vitest-environment node
import { describe, expect, it } from 'vitest'
import { eventually } from '@/features/agent/platform.testing'
import { greeting } from '@services/agent/scripted-assistant.ts'
import { formatMessageTime } from '../chat-helpers'
import { saying, setUpChats } from '../controller.testing'
import { applyStoredMessages } from '../session/stored-chats'
import { chatOf, createAssistantStore } from '../store/assistant-store'
import { toPersisted } from '../store/persisted-state'
import type { ElicitationEntry } from '../store/types'
import { toolParamsOf } from './elicitation-answer'
import { mergeElicitationInput } from './elicitation-input'

it('sends the greeting along with the first message, and starts a paragraph after a break in the reply', async () => {
  const { agent, openChat, sent } = await setUpChats()
  const chat = await openChat()
  agent.replyWith((turn) => {
    for (const text of ['One ', 'moment.']) turn.say(text)
    // The tool start is the break: the chunks before it join into 'One moment.', and the text
    // after it opens a new paragraph.
    turn.send('stream', 'tool_start', { name: 'search' })
    turn.say('Found it.')
  })
  // Blank input must not be sent. The array match on sent() below also checks the length, so a
  // second request would fail it.
  await chat.sendMessage('  ')
  await chat.sendMessage('Search')
  await chat.idle()
  expect(sent()).toMatchObject([
    { text: 'Search', initial_prompts: [{ role: 'assistant', text: greeting.text }] },
  ])
  expect(chatOf(chat.state())).toMatchObject([
    { id: 'initial-bot-message', content: greeting.text },
    { content: 'Search' },
    { content: 'One moment.\n\nFound it.', toolCallStatus: 'Calling tool: search...' },
  ])
})

it("shows the displayed greeting's canned answer, and tells the agent with the next message", async () => {
  const { agent, openChat, sent } = await setUpChats()
  const chat = await openChat()
  const suggestions = [{ value: 'Hours?', response: 'Nine to five.' }]
  // This suggestion carries its own response, so picking it fills the chat without a request, and
  // sent() is still empty afterwards.
  chat.state().setSessionInitialMessage(chat.state().sessionId, { text: 'Hello.', suggestions })
  await chat.sendSuggestion('Hours?')
  expect([chat.lines(), sent()]).toEqual([['user: Hours?', 'assistant: Nine to five.'], []])

  agent.replyWith(saying('No.'))
  await chat.sendMessage('Sundays?')
  await chat.idle()
  // The agent has not seen the local answer, so the greeting 'Hello.' and the reply 'Nine to
  // five.' reach it joined as one assistant prompt.
  expect(sent()[0]?.['initial_prompts']).toEqual([{ role: 'assistant', text: 'Hello. Nine to five.' }])
})

it('keeps no audio in the chat, and stays busy from a transcript until its reply', async () => {
  const { agent, openChat } = await setUpChats()
  const chat = await openChat()
  // The turn never finishes, which holds the chat in the state between transcript and reply that
  // isBusy is checked in.
  agent.replyWith((turn) => turn.stall())
  await chat.sendMessage({ audio: { audio: 'QUJD', format: 'audio/mp4', duration: 1, timestamp: 1 } })
  // The voice message has no text and shows as an empty user line; its transcript follows as a
  // line of its own. The check is polled because a stalled turn gives no finished reply to wait
  // for.
  await eventually(() => expect(chat.lines()).toEqual(['user: ', 'user: Summarise this note']))
  expect(chat.isBusy()).toBe(true)
  expect(JSON.stringify(toPersisted(chat.state()))).not.toContain('QUJD')
})

describe('an elicitation', () => {
  // Brings a chat to an open question: the first turn asks for the component and the second, used
  // once an answer is forwarded, says 'Thanks.'. entry reads the store at each call, so it shows
  // the state after an answer and not a copy from before.
  async function askedFor(component: string) {
    const setup = await setUpChats()
    const chat = await setup.openChat()
    setup.agent.replyWith((turn) => turn.ask(component, { text: 'Well?' }), saying('Thanks.'))
    await chat.sendMessage('Ask')
    await chat.idle()
    const [tool_key] = Object.keys(chat.state().elicitationState) as [string]
    const entry = () => chat.state().elicitationState[tool_key]!
    const answer = async (input: object) => {
      // tool_key and toolCalled tie the input to the question. Without them it would count as an
      // ordinary message, which declines the elicitation.
      await chat.sendMessage({ ...input, tool_key, toolCalled: true })
      await chat.idle()
    }
    return { ...setup, chat, entry, answer }
  }

  it('is answered by a tool call, whose result is forwarded to the agent; a one-time password is not saved', async () => {
    const { chat, entry, answer, requests, sent } = await askedFor('otp')
    await answer({ message: '481516' })
    // otp is the only open field, so toolParamsOf takes the typed message as its value.
    expect(requests('/tools/').map(({ body }) => body)).toEqual(['{"tool_params":{"otp":"481516"}}'])
    expect(sent()[1]).toMatchObject({ text: 'Code entered', tool_result: { component: 'otp' } })
    // The slice skips 'user: Ask'. The user's line shows the outcome text 'Code entered' and not
    // the code that was typed.
    expect(chat.lines().slice(1)).toEqual(['assistant: Well?', 'user: Code entered', 'assistant: Thanks.'])
    expect(entry()).toMatchObject({ active: false, disabled: true })
    expect(JSON.stringify(toPersisted(chat.state()))).not.toContain('481516')
  })

  it('accepts a new one-time password after a wrong one', async () => {
    const { server, entry, answer, requests } = await askedFor('otp')
    const { tool_id, messageId } = entry()
    // A progress status with the same message and tool ids lands on the existing entry and opens
    // it again, which stands for a rejected code.
    const details = { component: 'otp', status: 'progress', _meta: { schema: { required: ['otp'] } } }
    server.fail({
      path: '/tools/',
      status: 200,
      body: { _id: messageId, data: { tool_id, details } },
      afterWork: true,
    })
    // The first code must not stay among the gathered values: otp would then count as filled, and
    // the second call would carry '111111' again.
    for (const message of ['111111', '222222']) await answer({ message })
    expect(requests('/tools/')[1]?.body).toContain('222222')
  })

  it('whose tool call fails shows the pick, and tells the agent', async () => {
    const { chat, server, answer, sent } = await askedFor('pills')
    server.fail({ path: '/tools/', status: 500, body: { error: { msg: 'Down' } } })
    await answer({ message: 'a', selectedComponent: { label: 'Option A', value: 'a' } })
    expect(sent()[1]).toMatchObject({ text: '', tool_result: { error: 'Tool call failed: Down' } })
    expect(chat.lines()[2]).toBe('user: Option A')
  })

  it('is declined by any other message, and does not time out while it waits', async () => {
    const { chat, entry, sent } = await askedFor('multi')
    expect(chat.state().error).toBeNull()
    await chat.sendMessage('Never mind')
    await chat.idle()
    expect(sent()[1]).toMatchObject({ text: 'Never mind', tool_declined: true })
    expect(entry()).toMatchObject({ active: false, disabled: true })
  })
})

// otp is the only required field without a value, so it is the open one. A typed '1' fills it, and
// extra is left out because it is not required. A resend carries all gathered values, extra
// included, but no otp. A picked component supplies otp '2' while its label is dropped. In each
// case txn moves into mcp_meta_fields.
it.each([
  [{ message: '1' }, { mobile: '9', otp: '1', mcp_meta_fields: { txn: 't' } }],
  [{ resend: true }, { mobile: '9', extra: 'x', mcp_meta_fields: { txn: 't', is_resend: true } }],
  [{ selectedComponent: { otp: '2', label: 'L' } }, { mobile: '9', otp: '2', mcp_meta_fields: { txn: 't' } }],
])('answers %j with what was gathered before', (answer, params) => {
  const entry = {
    required: ['mobile', 'otp', 'txn'],
    mcp_meta_fields: ['txn'],
    server_input: { mobile: '9', txn: 't', extra: 'x' },
  } as Partial<ElicitationEntry>
  expect(toolParamsOf(entry as ElicitationEntry, answer)).toEqual(params)
})

it('merges the updates of a doctor card', () => {
  const day = (date: string, ...slots: string[]) => ({ date, slots })
  const earlier = {
    doctors: [
      { doctor_id: 'a', name: 'A', availability: [day('2025-03-01', '9:00')] },
      { doctor_id: 'b', start_date: '2025-03-30', end_date: '2025-04-01' },
    ],
  }
  const update = { doctor_id: 'a', name: null, availability: [day('2025-03-01'), day('2025-03-02', '10:00')] }
  // toBe checks identity: without a doctors list the earlier object itself comes back.
  expect(mergeElicitationInput(earlier, { text: 'no doctors' }, 'doctor_card')).toBe(earlier)
  // For doctor a, the null name and the empty slots of 2025-03-01 overwrite nothing, and
  // 2025-03-02 is added. Doctor b has no days on either side, so its date range is filled with
  // three empty ones. The item without a doctor_id is appended as a third doctor.
  expect(
    mergeElicitationInput(earlier, { doctors: [update, { doctor_id: 'b' }, {}] }, 'doctor_card'),
  ).toMatchObject({
    doctors: [
      { name: 'A', availability: [day('2025-03-01', '9:00'), day('2025-03-02', '10:00')] },
      { availability: [day('2025-03-30'), day('2025-03-31'), day('2025-04-01')] },
      {},
    ],
  })
})

it('turns a stored chat’s answers into messages, and never saves a one-time password', () => {
  const { store } = createAssistantStore({ agentId: 'a', storage: null })
  // The item without a component yields no key and no answer. The other two give the keys m::p and
  // m::o and one user message each.
  const elicitations = [
    { tool_id: 'p', component: 'pills', input: { text: 'Well?' }, answer: 'Yes' },
    { tool_id: 'ignored', answer: 'No component' },
    { tool_id: 'o', component: 'otp', answer: '481516' },
  ]
  // The stored time is in seconds and is expected back in milliseconds, 1_700_000_000 becoming
  // 1_700_000_000_000. The empty content is replaced by the question text 'Well?'.
  const chat = applyStoredMessages({ store }, 's', [
    { id: 'm', role: 'bot', content: '', timestamp: 1_700_000_000, elicitations },
  ])
  expect(chat).toMatchObject([
    {
      role: 'assistant',
      content: 'Well?',
      tool_keys: ['m::p', 'm::o'],
      timestamp: formatMessageTime(1_700_000_000_000),
    },
    { id: 'm::p::answer', role: 'user', content: 'Yes' },
    { id: 'm::o::answer' },
  ])
  expect(JSON.stringify(toPersisted(store.getState()))).not.toContain('481516')
})
