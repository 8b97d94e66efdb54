// @vitest-environment node
import { describe, expect, it } from 'vitest'
import type { ReplyScript } from '@services/agent/turn.ts'
import { MAX_FILE_SIZE, type ClientToolDefinition } from './index'
import { createTestClient, eventually, gate } from './platform.testing'

const echoTool: ClientToolDefinition = {
  name: 'echo',
  description: 'Returns its arguments',
  inputSchema: { type: 'object' },
  run: (args) => args,
}
const file = (content: string, type = 'application/pdf') => new File([content], 'file', { type })
/**
 * Echoes the text and the content of the files, joined by commas, such as "Read: pdf,png". The
 * reply thus shows which files arrived, with which text and in what order.
 */
const describeUpload: ReplyScript = (turn) =>
  turn.say(`${turn.question.text}: ${turn.question.files.map(({ bytes }) => Buffer.from(bytes)).join()}`)

describe.each(['socket', 'http_stream'] as const)('a chat over %s', (connectionType) => {
  it('runs a tool and replies to keep-alives in the middle of a reply', async () => {
    const { sdk, agent, errors, nextReply } = await createTestClient({
      connectionType,
      clientTools: [echoTool],
    })
    agent.replyWith(async (turn) => {
      // These characters take three bytes each in UTF-8, so a transport that decodes chunks
      // separately could garble them.
      turn.say('बुखार ')
      turn.send('ping')
      // The reply is held open until the pong arrives, which proves that keep-alives are answered
      // during a reply and not after it.
      await eventually(() => expect(agent.received.map(({ ev }) => ev)).toContain('pong'))
      // The brace sits inside a JSON string, where a parser that merely counted braces would end
      // the envelope too early.
      turn.say(JSON.stringify((await turn.callTool('echo', { a: '}' })).structuredContent))
    })
    const reply = nextReply()
    // Both messages are sent before a session exists. The buffer keeps one, so the second replaces
    // the first.
    sdk.sendMessage({ message: 'replaced by the next one' })
    sdk.sendMessage({ message: 'sent before there is a session' })
    await sdk.startSession()

    expect(await reply).toBe('बुखार {"a":"}"}')
    // The array has one element, so this also checks that the replaced message never reached the
    // platform.
    expect(agent.received.filter(({ ct }) => ct === 'text')).toMatchObject([
      { data: { text: 'sent before there is a session', client_tools: { tools: [{ name: 'echo' }] } } },
    ])
    expect(errors).toEqual([])
  })

  it('uploads the accepted files without credentials, and sends the text after them', async () => {
    const { sdk, agent, connect, nextReply } = await createTestClient({ connectionType })
    await connect()
    agent.replyWith(describeUpload)
    const reply = nextReply()
    sdk.sendMessage({
      message: 'Read',
      files: [file('pdf'), file('gif', 'image/gif'), file('png', 'image/png')],
    })

    // The GIF is left out without stopping the others. The text arrives together with the two
    // accepted files.
    expect(await reply).toBe('Read: pdf,png')
    // The sizes are those of the contents "pdf" and "png", three bytes each.
    expect(agent.received.find(({ ct }) => ct === 'file')?.data).toEqual({
      extensions: ['application/pdf', 'image/png'],
      file_sizes: [3, 3],
    })
  })

  it('still handles files and tools after its token has expired', async () => {
    const client = await createTestClient({ connectionType, clientTools: [echoTool] })
    const { sdk, agent, errors } = client
    await client.connect()
    agent.credentials.expireSessionTokens()
    // An open socket does not present its token again, so the platform has to announce the expiry.
    // The streamed transport meets the expired token with its next request.
    if (connectionType === 'socket') {
      agent.sockets.push({ ev: 'err', data: { code: 'sess_token_expired' } })
      await client.next('connected')
    }
    agent.replyWith(async (turn) => {
      await turn.callTool('echo')
      await describeUpload(turn)
    })
    const reply = client.nextReply()
    sdk.sendMessage({ message: 'Read', files: [file('pdf')] })

    expect(await reply).toBe('Read: pdf')
    // One refresh has to serve the message, the upload and the tool result; a refresh for each
    // would give a higher count.
    expect(client.requests('type=refresh')).toHaveLength(1)
    expect(errors).toEqual([])
  })

  it('encodes the session id in its path', async () => {
    const { sdk, agent, connect, roundTrip } = await createTestClient({ connectionType })
    const { session_id } = await connect()
    // The same session is registered under an id with a parent segment and a question mark.
    // Unencoded, these would change the path and start a query string.
    agent.sessions.set('../a?b', agent.sessions.get(session_id)!)
    await sdk.startSession({ session_id: '../a?b' })
    expect(await roundTrip('hello')).toBe('re: hello')
  })
})

describe('attachments', () => {
  it('keeps each text with its own files when a second message is sent during an upload', async () => {
    const { sdk, agent, server, requests, connect, nextReply } = await createTestClient()
    await connect()
    const firstUpload = gate()
    // Only the first upload is held, so the second message can overtake it.
    server.fail({ path: '/storage/', times: 1, heldUntil: firstUpload.opened })
    agent.replyWith(describeUpload, describeUpload)
    sdk.sendMessage({ message: 'first', files: [file('1')] })
    // Waits until the first upload has reached the server and taken the hold. Otherwise the second
    // upload might be the one that is held.
    await eventually(() => expect(requests('/storage/')).toHaveLength(1))
    sdk.sendMessage({ message: 'second', files: [file('2')] })

    // The replies come in the order in which the uploads finish. A shared slot for the pending
    // text or files would mix up the pairs.
    expect(await nextReply()).toBe('second: 2')
    firstUpload.open()
    expect(await nextReply()).toBe('first: 1')
  })

  it('does not confirm the upload of an ended session to the next one', async () => {
    const { sdk, agent, server, requests, connect, roundTrip } = await createTestClient()
    await connect()
    const upload = gate()
    // Holds the upload open across the end of one session and the start of the next.
    server.fail({ path: '/storage/', heldUntil: upload.opened })
    sdk.sendMessage({ files: [file('1')] })
    await eventually(() => expect(requests('/storage/')).toHaveLength(1))
    sdk.endSession()
    await connect()
    upload.open()
    await eventually(() => expect(requests('/storage/')[0]?.status).toBe(201))
    // A full exchange on the new session gives a stray confirmation time to arrive before the
    // check that there is none.
    await roundTrip()
    // Messages with urls are the ones that tell the platform about uploaded files.
    expect(agent.received.filter(({ data }) => data?.['urls'])).toEqual([])
  })

  it('sends nothing unless all files were uploaded', async () => {
    const { sdk, agent, server, errors, connect, nextReply } = await createTestClient()
    await connect()
    // The first upload passes and the second is refused, hence "URL 2" in the message. The file
    // that did arrive must not be announced alone.
    server.fail({ path: '/storage/', after: 1, times: 1, status: 403 })
    agent.replyWith(describeUpload, describeUpload)
    const request = { message: 'Read', files: [file('1'), file('2')] }
    sdk.sendMessage(request)
    await eventually(() => expect(errors).toHaveLength(1))
    expect(errors[0]?.message).toBe('Failed to upload file to URL 2: 403 Forbidden')
    // A success status is not enough: an HTML page in place of the storage response has to count
    // as a failed upload.
    server.fail({ path: '/storage/', times: 1, status: 200, body: '<!DOCTYPE html><p>Log in' })
    sdk.sendMessage(request)
    await eventually(() => expect(errors).toHaveLength(2))
    expect(agent.received.filter(({ data }) => data?.['urls'])).toEqual([])

    // Both failures are used up by now, so the same request goes through and shows that the
    // earlier attempts left nothing behind.
    sdk.sendMessage(request)
    expect(await nextReply()).toBe('Read: 1,2')
  })

  it.each([
    [
      'Maximum 3 files are allowed to be sent at a time',
      { files: ['1', '2', '3', '4'].map((text) => file(text)) },
    ],
    ['File not supported', { files: [file('x'.repeat(MAX_FILE_SIZE))] }],
    ['No message to send', { tool_result: {} }],
  ])('reports "%s" and sends nothing', async (message, request) => {
    const { sdk, agent, errors, connect, roundTrip } = await createTestClient()
    await connect()
    sdk.sendMessage(request)
    await roundTrip()
    expect(errors.at(-1)?.message).toBe(message)
    // The single chat message is the one from the round trip, so the refused request sent nothing.
    expect(agent.received.filter(({ ev }) => ev === 'chat')).toHaveLength(1)
  })
})

it('declares its tools when the session is created, and again only when they change', async () => {
  // The referer is expected at the top level of the request, while the patient belongs in the
  // session context.
  const context = { patient: 'Ravi', referer: 'panel' }
  const { sdk, agent, requests, connect, roundTrip } = await createTestClient({
    clientTools: [echoTool],
    context,
  })
  await connect()
  await roundTrip()
  // An empty list is a change too, and has to be declared so that the platform drops the earlier
  // tools.
  sdk.registerClientTools([])
  await roundTrip()
  await roundTrip()

  expect(JSON.parse(requests('/vantri/session')[0]!.body)).toMatchObject({
    referer: 'panel',
    session_context: {
      patient: 'Ravi',
      client_capabilities: { client_tools: { version: '1', max_result_bytes: 262144, cancel: true } },
      client_tools: { tools: [{ name: 'echo' }] },
    },
  })
  // Messages without client_tools contribute nothing to the list. The three round trips give
  // undefined, because the session already declared the tools, then the empty list, then undefined
  // again as nothing changed.
  const declared = agent.received.flatMap(({ data }) => (data?.['client_tools'] as { tools?: [] }) ?? [])
  expect(declared.map(({ tools }) => tools)).toEqual([undefined, [], undefined])
})

it('emits an event for each kind of envelope, and survives malformed ones', async () => {
  const { sdk, agent, errors, connect, nextReply } = await createTestClient()
  await connect()
  const seen: unknown[] = []
  for (const name of [
    'progress_message',
    'tips_message',
    'tool_start',
    'tool_call',
    'audio_transcript',
  ] as const)
    sdk.on(name, (event: { data: unknown }) => seen.push([name, event.data]))
  agent.replyWith((turn) => {
    // When both fields are present, the progress text wins and the ordinary text is not shown.
    turn.send('stream', 'text', { progress_msg: 'Reading', text: 'hidden by the progress' })
    turn.send('stream', 'tips', { tips: ['a'] })
    turn.send('stream', 'tool_start', { name: 'search' })
    // Produces no event: the tool_call expected below comes from the chat envelope that follows,
    // which carries a tool_id.
    turn.send('stream', 'tool', { details: {} })
    turn.send('chat', 'tool', { tool_id: 't' })
    turn.send('chat', 'audio_transcript', { text: 'spoken' })
    // Tips count only in a stream envelope, so this one must not appear among the events.
    turn.send('chat', 'tips', { tips: ['ignored'] })
    // This unknown content type and the unknown event after it each cause an error, yet the reply
    // still completes.
    turn.send('stream', 'video')
    turn.send('hello')
    turn.say('done')
  })
  sdk.sendMessage({ message: 'go' })

  expect(await nextReply()).toBe('done')
  // Compared as a whole, so extra events or a different order would fail as well.
  expect(seen).toEqual([
    ['progress_message', { text: 'Reading' }],
    ['tips_message', { tips: ['a'] }],
    ['tool_start', { name: 'search' }],
    ['tool_call', { tool_id: 't' }],
    ['audio_transcript', { text: 'spoken' }],
  ])
  expect(errors[0]?.message).toBe('Unsupported content type video')
  expect(errors.at(-1)?.context).toEqual({ stage: 'onIncomingSocketMessage', event: 'hello' })
})

it('answers an elicitation at most once, except after a 401, which also renews the socket', async () => {
  const { sdk, agent, server, requests, connect, next } = await createTestClient()
  await connect()
  agent.replyWith((turn) => turn.ask('otp', {}))
  sdk.sendMessage({ message: 'verify' })
  const { data, messageId } = await next('tool_call')
  // Answers the same question each time, so the attempts differ only in their parameters and in
  // how the server responds.
  const answer = (params: object) => sdk.callTool(data.tool_id, messageId, params)

  server.fail({ path: '/tools/', drop: true, times: 1 })
  await expect(answer({ otp: '1' })).rejects.toMatchObject({ status: 0 })
  // After a dropped connection it is unclear whether the answer was processed, so it must not be
  // repeated automatically.
  expect(requests('/tools/')).toHaveLength(1)
  await expect(answer({})).rejects.toMatchObject({ status: 500, displayMessage: 'The field otp is missing.' })

  agent.credentials.expireSessionTokens()
  // Both listeners are registered before the answer is sent. The 401 leads to a refresh, a
  // repeated answer and a new socket, and the connected event may come before the answer resolves.
  const [outcome] = await Promise.all([next('tool_call'), next('connected'), answer({ otp: '1' })])
  expect(outcome.data.details?.status).toBe('success')
  expect(agent.sockets.opened).toBe(2)
})

it('sends feedback for a live session only', async () => {
  const { sdk, requests, connect } = await createTestClient()
  // Without a session the call is rejected locally.
  await expect(sdk.sendMessageFeedback('m', 'LIKE')).rejects.toThrow('Connection not established')
  const { session_id } = await connect()
  await expect(sdk.sendSessionFeedback([], 0)).rejects.toThrow('No feedback provided')
  await sdk.sendMessageFeedback('a/b', 'DISLIKE', 'wrong dose')
  await sdk.sendSessionFeedback(undefined, 4)
  // Cutting at the session id leaves the stable end of the path, where the slash in "a/b" is
  // encoded. Two entries also show that the rejected calls sent no request, and the omitted
  // feedback list is absent from the body.
  expect(requests('/feedback').map(({ path, body }) => [path.split(session_id)[1], body])).toEqual([
    ['/messages/a%2Fb/feedback', '{"feedback":"DISLIKE","feedback_reason":"wrong dose"}'],
    ['/feedback', '{"nps_base5":4}'],
  ])
})

it('with force, replaces only the first session that it is given', async () => {
  const { sdk } = await createTestClient({ force: true })
  const { session_id } = await sdk.startSession({ session_id: 'saved' })
  expect(session_id).not.toBe('saved')
  // The second call names a session as well, yet gets the same id back, so force has been used up
  // by the first start.
  expect(await sdk.startSession({ session_id })).toEqual({ session_id })
})
