// @vitest-environment node
import { describe, expect, it, vi } from 'vitest'
import type { ClientToolDefinition } from '@/features/agent'
import { eventually, gate } from '@/features/agent/platform.testing'
import { saying, setUpChats, stallingAfter } from '../controller.testing'

/**
 * Only the two timeout functions are faked. Intervals and the clock stay real, and promises still
 * settle between two advances.
 */
const useFakeTimers = () => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
/**
 * The 90-second limit outlasts the 70 seconds that the long-tool test lets pass, so the tool's own
 * timeout does not interfere there.
 */
const tool = (run: ClientToolDefinition['run']): ClientToolDefinition => ({
  name: 'tool',
  description: 'A tool',
  inputSchema: {},
  timeoutMs: 90_000,
  run,
})

describe('starting', () => {
  it('shares one session between two concurrent starts', async () => {
    const { agent, createChat } = await setUpChats()
    const chat = createChat()
    // The second call is made before the first has settled, so it has to join the start in
    // progress. A second session or socket would change the counts below.
    await Promise.all([chat.start(), chat.start()])
    await chat.reaches({ connectionStatus: 'connected' })
    expect([agent.sessions.size, agent.sockets.opened]).toEqual([1, 1])
  })

  it('loads a saved chat, offers a retry when that fails, and replaces one that is gone', async () => {
    const { agent, server, openChat, createChat } = await setUpChats()
    const first = await openChat()
    agent.replyWith(saying('Five days.'))
    await first.sendMessage('How long?')
    await first.idle()
    const { sessionId } = first.state()

    // Fails a single request for the messages: `start` runs into it, and `retry` finds the
    // platform working again.
    server.fail({ path: 'messages=true', status: 500, times: 1 })
    const resumed = createChat({ sessionId })
    await resumed.start()
    expect(resumed.state()).toMatchObject({ error: { message: "Couldn't load this chat" }, canRetry: true })
    await resumed.retry()
    await resumed.reaches({ connectionStatus: 'connected', sessionId, error: null })
    expect(resumed.lines()).toEqual(['user: How long?', 'assistant: Five days.'])

    // The agent forgets its sessions, so the saved id now points to nothing. The chat has to open
    // under a new id and with no lines.
    agent.sessions.clear()
    const replaced = await openChat({ sessionId })
    expect(replaced.state().sessionId).not.toBe(sessionId)
    expect(replaced.lines()).toEqual([])
  })

  it('keeps a question whose reply was lost by leaving the chat, until it has been answered', async () => {
    const { agent, openChat, createChat } = await setUpChats()
    const first = await openChat()
    // The first question gets a full reply, while the second reply stops after its first word and
    // leaves "Dose?" open.
    agent.replyWith(saying('Five days.'), stallingAfter('Give'))
    for (const question of ['How long?', 'Dose?']) {
      await first.idle()
      await first.sendMessage(question)
    }
    await first.reaches({ isStreaming: true })
    const { sessionId } = first.state()

    // Stands in for a page that is opened again: a fresh chat whose store is filled with the given
    // messages before it starts.
    const returnTo = async (chats: object) => {
      const chat = createChat({ sessionId })
      chat.store.setState({ sessionId, chats: { [sessionId]: chats as [] } })
      await chat.start()
      await chat.reaches({ connectionStatus: 'connected' })
      return chat
    }
    first.controller.dispose()
    // Taken before the retry, so this copy still ends in the open question. It is used again below
    // as an outdated copy.
    const saved = first.state().chats[sessionId]!
    const returned = await returnTo(saved)
    expect(returned.lines()).toEqual(['user: How long?', 'assistant: Five days.', 'user: Dose?'])
    expect(returned.state()).toMatchObject({ canRetry: true, error: { message: 'Response interrupted' } })

    agent.replyWith(saying('Give 650 mg.'))
    await returned.retry()
    await returned.idle()
    returned.controller.dispose()
    // The first copy predates the reply, and the second comes from the page that received it.
    // Either way the platform's reply must appear once after the question, with no error left
    // over.
    for (const chats of [saved, returned.state().chats[sessionId]!]) {
      const answered = await returnTo(chats)
      expect(answered.lines().slice(2)).toEqual(['user: Dose?', 'assistant: Give 650 mg.'])
      expect(answered.state().error).toBeNull()
    }
  })

  it('keeps a dictation that was left during an outage', async () => {
    const { agent, openChat } = await setUpChats()
    const first = await openChat()
    agent.replyWith(saying('Five days.'), saying('Here is the letter.'))
    await first.sendMessage('How long?')
    await first.idle()
    agent.sockets.cut()
    // Waits until the client has noticed the cut, so that the dictation is given to a chat that
    // knows it is disconnected.
    await eventually(() => expect(first.controller.sdk.isConnected()).toBe(false))
    await first.sendMessage({ audio: { audio: 'QUJD', format: 'audio/mp4', duration: 1, timestamp: 1 } })
    first.controller.dispose()

    const returned = await openChat({ sessionId: first.state().sessionId })
    await returned.reaches({ canRetry: true })
    await returned.retry()
    await returned.idle()
    expect(agent.received.at(-1)).toMatchObject({ ct: 'audio', data: { audio: 'QUJD' } })
    // A user message without text prints as 'user: '. Such lines are left out, so the comparison
    // covers only the messages with words in them.
    expect(returned.lines().filter((line) => line !== 'user: ')).toEqual([
      'user: How long?',
      'assistant: Five days.',
      'user: Summarise this note',
      'assistant: Here is the letter.',
    ])
  })

  it('drops the stored chats when the platform reports a different user', async () => {
    const { createChat } = await setUpChats()
    const chat = createChat()
    // Fills the store as if another person had used this tab. The id that the platform reports
    // starts with "agent-user", so it cannot match, and the message added next has to disappear.
    chat.store.setState({ userId: 'someone-else', sessionId: 'theirs' })
    chat.state().addMessage({ id: '1', role: 'user', content: 'private', isStored: true })
    await chat.start()
    await eventually(() => expect(chat.state().userId).toMatch(/^agent-user/))
    expect(chat.state().chats).toEqual({})
  })
})

describe('a refusal', () => {
  it('gives a guest one new chat, and stops when that is rejected too', async () => {
    const { agent, openChat } = await setUpChats()
    const chat = await openChat()
    agent.sockets.close(4403)
    await eventually(() => expect(agent.sessions.size).toBe(2))
    await chat.reaches({ connectionStatus: 'connected' })

    // The session count goes from 1 to 2 after the first refusal and to 3 after the second. The
    // third session is rejected before it connects, so the chat asks for a new session instead of
    // creating a fourth.
    agent.sockets.refusals = [4403, 4403]
    agent.sockets.close(4403)
    await chat.reaches({ needsNewSession: true })
    expect(agent.sessions.size).toBe(3)
  })

  it('of every new session does not create sessions forever', async () => {
    const { server, requests, createChat } = await setUpChats()
    // No `times` is given, and the test expects every attempt to be refused. Two requests are
    // allowed: the first one and a single replacement.
    server.fail({ method: 'POST', path: '/vantri/session', status: 403 })
    const chat = createChat()
    await chat.start()
    await chat.reaches({ needsNewSession: true })
    expect(requests('/vantri/session')).toHaveLength(2)
  })

  it('ends a signed-in user’s chat', async () => {
    const { agent, openChat } = await setUpChats()
    const onSessionEnd = vi.fn()
    const chat = await openChat({ authToken: 'access', onSessionEnd })
    // The same close code gives a guest a new chat. Here the user is signed in, so the chat ends,
    // the token is emptied and the host is told why.
    agent.sockets.close(4403)
    await chat.reaches({ authExpired: true, error: { message: 'Session expired' }, sessToken: '' })
    expect(onSessionEnd).toHaveBeenCalledWith({ reason: 'auth_expired' })
  })
})

it('keeps a signed-in user’s chat when its refresh token and the host’s token have expired', async () => {
  const { agent, server, openChat } = await setUpChats()
  // Renewing the host's token is what lifts the fault on the token exchange, so the chat can
  // recover only if it really asks the host.
  const renewHostToken = vi.fn(async () => {
    server.clearFaults()
    return true
  })
  const chat = await openChat({ authToken: 'access', renewHostToken })
  agent.replyWith(saying('Noted.'), saying('A macrolide.'))
  await chat.sendMessage('Allergic to amoxicillin')
  await chat.idle()
  server.fail({ path: 'token-exchange', status: 401 })
  agent.sockets.close(4401)
  await eventually(() => expect(renewHostToken).toHaveBeenCalled())
  await chat.sendMessage('Which antibiotic?')
  // Four lines are two questions and two replies. The first pair must still be there, which shows
  // that the chat was kept and not replaced.
  await eventually(() => expect(chat.lines()).toHaveLength(4))
})

it('tells the session that replaces a vanished one what was said before', async () => {
  const { agent, openChat } = await setUpChats()
  const chat = await openChat({ authToken: 'access' })
  agent.replyWith(saying('Noted.'), saying('A macrolide.'))
  await chat.sendMessage('Allergic to amoxicillin')
  await chat.idle()
  agent.sessions.clear()
  // An idle connection: the client finds out when it has a question to send
  agent.sockets.close(1000)
  await eventually(() => expect(agent.sockets.openCount).toBe(0))
  await chat.sendMessage('Which antibiotic?')
  await eventually(() => expect(chat.lines().at(-1)).toBe('assistant: A macrolide.'))
  // The agent's sessions were cleared, so the only key left belongs to the replacement, and the
  // chat must have adopted its id.
  expect([chat.state().sessionId]).toEqual([...agent.sessions.keys()])
  // The earlier conversation travels with the new question, oldest entry first. The list opens
  // with an assistant entry that comes before anything the user said.
  expect(agent.received.at(-1)?.data).toMatchObject({
    text: 'Which antibiotic?',
    initial_prompts: [
      { role: 'assistant' },
      { role: 'user', text: 'Allergic to amoxicillin' },
      { role: 'assistant', text: 'Noted.' },
    ],
  })
})

describe('Retry', () => {
  it('resends a question whose reply broke off after a tool call, and replaces that reply', async () => {
    const { agent, openChat, sent } = await setUpChats()
    const chat = await openChat({ tools: [tool(() => 'read')] })
    // The turn finishes a tool call and part of a sentence before it fails. The retry must remove
    // those remains, so that only one reply follows the question.
    agent.replyWith(async (turn) => {
      await turn.callTool('tool')
      turn.say('Give 650')
      turn.fail('timeout')
    }, saying('Give 650 mg.'))
    await chat.sendMessage('Dose?')
    await chat.reaches({ error: { message: 'Request timed out' }, canRetry: true, isStreaming: false })
    await chat.retry()
    await chat.idle()
    expect(chat.lines()).toEqual(['user: Dose?', 'assistant: Give 650 mg.'])

    // This error arrives while no question is open. Retry then only clears it: the count stays at
    // 2, for the original question and its one repeat.
    agent.sockets.push({ ev: 'err', data: { code: 'server_error' } })
    await chat.reaches({ canRetry: true })
    await chat.retry()
    expect([chat.isBusy(), chat.state().error, sent().length]).toEqual([false, null, 2])
  })

  it('sends a question only once if it was still waiting for the connection', async () => {
    const { agent, openChat, sent } = await setUpChats()
    const chat = await openChat()
    useFakeTimers()
    agent.sockets.cut()
    await eventually(() => expect(chat.controller.sdk.isConnected()).toBe(false))
    agent.replyWith(saying('Yes.'))
    // The question is given while the socket is down, and the retry repeats it before it has left.
    // It must still reach the agent as one message.
    await chat.sendMessage('There?')
    await chat.retry()
    await chat.idle()
    expect([chat.lines(), sent().length]).toEqual([['user: There?', 'assistant: Yes.'], 1])
  })

  it('never closes the chat, however often it fails during an outage', async () => {
    const { agent, openChat } = await setUpChats()
    const chat = await openChat()
    // Five refusals for five retries: the remaining number goes 4, 3, 2, 1, 0, and the sixth retry
    // connects. Since `retry` resets the attempt counter, the failures do not add up to a closed
    // chat.
    agent.sockets.refusals = Array<number>(5).fill(1011)
    agent.sockets.cut()
    agent.replyWith(saying('Yes.'))
    await chat.sendMessage('There?')
    for (let tries = 1; tries <= 5; tries++) {
      await eventually(() => expect(chat.controller.sdk.isConnected()).toBe(false))
      await chat.retry()
      await eventually(() => expect(agent.sockets.refusals).toHaveLength(5 - tries))
    }
    await eventually(() => expect(chat.controller.sdk.isConnected()).toBe(false))
    await chat.retry()
    await chat.idle()
    expect(chat.lines()).toEqual(['user: There?', 'assistant: Yes.'])
  })

  it('happens automatically when the network is back', async () => {
    const { agent, openChat, setOnline } = await setUpChats()
    const chat = await openChat()
    agent.replyWith(stallingAfter('Give'), saying('Give 650 mg.'))
    await chat.sendMessage('Dose?')
    await chat.reaches({ isStreaming: true })
    setOnline(false)
    agent.sockets.cut()
    await eventually(() => expect(chat.controller.sdk.isConnected()).toBe(false))
    // While offline, each retry only shows the offline error again. None of them may count towards
    // giving up the session.
    for (let i = 0; i < 5; i++) await chat.retry()
    expect(chat.state()).toMatchObject({
      error: { message: 'No internet connection' },
      needsNewSession: false,
    })

    // Going online is the only trigger from here on. The open question is sent again without
    // another call to `retry`, and its full reply replaces the word "Give".
    setOnline(true)
    await chat.idle()
    expect(chat.lines()).toEqual(['user: Dose?', 'assistant: Give 650 mg.'])
  })

  it('happens once, silently, after a parsing error', async () => {
    const { agent, openChat, sent } = await setUpChats()
    const chat = await openChat()
    // Three failures are prepared, but only two are used: one for the question and one for its
    // silent repeat. The error appears after the second, and a further repeat would show up in the
    // count.
    agent.replyWith(
      ...Array.from({ length: 3 }, () => (turn: { fail(code: string): void }) => turn.fail('parsing')),
    )
    await chat.sendMessage('Dose?')
    await chat.reaches({ error: { message: 'Error parsing request', code: 'parsing' } })
    expect(sent()).toHaveLength(2)
  })
})

describe('a busy chat', () => {
  it('is unblocked at once when the session ends, and its tool is aborted', async () => {
    const { agent, openChat } = await setUpChats()
    const signals: AbortSignal[] = []
    // The tool's promise never settles and the tool only records its signal, so the chat cannot
    // become free by the tool finishing.
    const chat = await openChat({ tools: [tool((_, { signal }) => new Promise(() => signals.push(signal)))] })
    agent.replyWith(async (turn) => {
      await turn.callTool('tool')
    })
    await chat.sendMessage('Go')
    await eventually(() => expect(signals).toHaveLength(1))
    chat.end()
    // Checked directly after `end()` with nothing awaited, so unblocking the chat and aborting the
    // tool have to happen synchronously.
    expect([chat.isBusy(), chat.state().error, signals[0]?.aborted]).toEqual([false, null, true])
    await chat.start()
    await chat.reaches({ connectionStatus: 'connected', error: null })
    // Ending the chat did not use up its session: the new start joins the same one, so the count
    // remains 1.
    expect(agent.sessions.size).toBe(1)
  })

  it('marks a reply as cut off when it is stopped, or given up for another question', async () => {
    const { agent, openChat } = await setUpChats()
    const chat = await openChat()
    // The first reply is stopped by `end()`, and the second fails and is abandoned when another
    // question is asked. Both must end in an ellipsis, unlike the complete third one.
    agent.replyWith(stallingAfter('Give 65'), (turn) => {
      turn.say('Twice')
      turn.fail()
    })
    await chat.sendMessage('Dose?')
    await chat.reaches({ isStreaming: true })
    chat.end()
    await chat.start()
    await chat.reaches({ connectionStatus: 'connected' })
    await chat.sendMessage('How often?')
    await chat.reaches({ canRetry: true })
    agent.replyWith(saying('3 days.'))
    await chat.sendMessage('How long?')
    await chat.idle()
    const answers = chat.lines().filter((line) => line.startsWith('assistant'))
    expect(answers).toEqual(['assistant: Give 65…', 'assistant: Twice…', 'assistant: 3 days.'])
  })

  it('stays busy through progress lines and a long tool, and reports when the agent falls silent', async () => {
    const { agent, openChat } = await setUpChats()
    const [progress, toolEnd] = [gate(), gate()]
    const run = vi.fn(() => toolEnd.opened)
    const chat = await openChat({ tools: [tool(run)] })
    useFakeTimers()
    agent.replyWith(async (turn) => {
      await progress.opened
      turn.progress('Reading…')
      await turn.callTool('tool')
      await stallingAfter('Give')(turn)
    })
    await chat.sendMessage('Dose?')
    // These 20 seconds pass before the agent gives any sign of life, and the 70 seconds below pass
    // while the tool runs. The chat has to remain busy for all 90 without an error.
    vi.advanceTimersByTime(20_000)
    progress.open()
    await eventually(() => expect(run).toHaveBeenCalled())
    vi.advanceTimersByTime(70_000)
    expect(chat.state()).toMatchObject({
      isWaitingForResponse: true,
      progressMessage: 'Reading…',
      error: null,
    })

    toolEnd.open()
    await chat.reaches({ isStreaming: true })
    // The tool is done and the reply has begun, so silence counts again: 30 seconds without
    // another word end the wait and offer a retry.
    vi.advanceTimersByTime(30_000)
    expect(chat.state()).toMatchObject({
      isStreaming: false,
      error: { message: 'Request timed out' },
      canRetry: true,
    })
  })
})

it('runs the latest implementation of a tool without declaring it again', async () => {
  const { agent, openChat, sent } = await setUpChats()
  const options = { tools: [tool(() => ({ version: 1 }))] }
  const chat = await openChat(options)
  // Replaces the tool after the chat has opened, with the same name and schema but another result.
  // The reply repeats that result, so it shows which version ran.
  options.tools = [tool(() => ({ version: 2 }))]
  chat.controller.syncTools(options.tools)
  agent.replyWith(async (turn) => turn.say(JSON.stringify((await turn.callTool('tool')).structuredContent)))
  await chat.sendMessage('Go')
  await chat.idle()
  expect(chat.lines().at(-1)).toBe('assistant: {"version":2}')
  expect(sent()[0]?.['client_tools']).not.toHaveProperty('tools')
})
