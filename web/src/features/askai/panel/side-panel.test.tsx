import { act, fireEvent, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { getPlatform } from '@/core/platform'
import { connectStandIns, renderPage, watchToasts } from '@/core/stand-ins.testing'
import { settings } from '@/core/settings'
import { sessionOf, useAppStore } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { TirsaSDK } from '@/features/agent'
import { gate, startAgentPlatform } from '@/features/agent/platform.testing'
import { chooseMicrophone, scribeService } from '@/features/recording/engine'
import { saying, stallingAfter } from '../binding/controller.testing'
import { dropAskAiChat } from '../conversation-id'
import { askAiPanelStore } from '../panel-store'
import { AskAiSidePanel } from './side-panel'

/**
 * Waits for the button to appear, whereas `composer` expects its field to be there already.
 */
const button = (name: string) => screen.findByRole('button', { name })
const composer = () => screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Ask AI' })
const connected = () => waitFor(() => expect(document.querySelector('[data-connected=true]')).not.toBeNull())
const ask = (text: string) => userEvent.type(composer(), `${text}{Enter}`)
/**
 * The name and type are what the tests vary; the content stays the same even for a file passed as
 * an image.
 */
const pdf = (name: string, type = 'application/pdf') => new File(['%PDF'], name, { type })

/**
 * Prepares two sessions, so that `showSession` can switch the mounted panel from "one" to "two"
 * and back.
 */
async function renderPanel({ isOpen = true } = {}) {
  await connectStandIns()
  const platform = await startAgentPlatform()
  const toasts = watchToasts()
  vi.spyOn(scribeService, 'setConversationId').mockResolvedValue({ success: true } as never)
  for (const id of ['one', 'two']) useAppStore.getState().setSessionV2Content(id, {})
  // Chats are also kept in this storage, and one left by an earlier test would be resumed.
  sessionStorage.clear()
  askAiPanelStore.setState({ isOpen })
  const { rerender, unmount } = renderPage(<AskAiSidePanel sessionId="one" />)
  onTestFinished(unmount)
  // A closed panel starts no chat, so waiting for a connection would time out.
  if (isOpen) await connected()
  return { ...platform, toasts, showSession: (id: string) => rerender(<AskAiSidePanel sessionId={id} />) }
}

it('starts no chat until the shortcut opens it, and leaves a claimed shortcut alone', async () => {
  const { agent } = await renderPanel({ isOpen: false })
  // Plays a part of the page that has claimed the shortcut: it cancels the first key press only.
  document.body.addEventListener('keydown', (event) => event.preventDefault(), { once: true })
  fireEvent.keyDown(document.body, { key: 'i', ctrlKey: true })
  // This press is no longer cancelled, but the extra Alt makes it a different shortcut.
  fireEvent.keyDown(document.body, { key: 'i', ctrlKey: true, altKey: true })
  expect([askAiPanelStore.getState().isOpen, agent.sessions.size]).toEqual([false, 0])

  fireEvent.keyDown(document.body, { key: 'I', metaKey: true })
  await connected()
  expect(document.activeElement).toBe(composer())
})

function focusedField(): HTMLInputElement {
  const field = document.body.appendChild(document.createElement('input'))
  onTestFinished(() => field.remove())
  field.focus()
  return field
}

it('takes the focus from a field for the shortcut, but not when the chat arrives later', async () => {
  await renderPanel({ isOpen: false })
  // Opens through the store instead of the shortcut, so that the field below has the focus by the
  // time the chat connects.
  act(() => askAiPanelStore.getState().open())
  const field = focusedField()
  await connected()
  expect(document.activeElement).toBe(field)

  act(() => askAiPanelStore.getState().close())
  // The chat is already loaded now, and a shortcut is a clear request, so the focus moves at once.
  fireEvent.keyDown(field, { key: 'i', ctrlKey: true })
  expect(document.activeElement).toBe(composer())
})

it('shows a starter by its label, keeps the draft while busy, and is unblocked after Stop', async () => {
  const { agent } = await renderPanel()
  agent.replyWith(stallingAfter('Reading'), saying('Done.'))
  await userEvent.click(await button('Make a PDF'))
  await screen.findByText('Reading')
  // A `P` is the sent message; the starter itself was a button. `getByText` would also fail if
  // both were still on the page.
  expect(screen.getByText('Make a PDF').tagName).toBe('P')
  expect(document.activeElement).toBe(composer())
  // Enter does not send during a reply, and the text must stay in the field for later.
  await ask('next')
  expect(composer().value).toBe('next')

  await userEvent.click(await button('Stop'))
  await connected()
  // Sends the draft kept from above, which gets the second scripted reply.
  await userEvent.click(await button('Send'))
  await screen.findByText('Done.')
})

it('replaces a closed chat with a new one, without forcing a new chat in the next session', async () => {
  const { agent, showSession } = await renderPanel()
  agent.replyWith(saying('About one.'))
  await ask('Hello')
  await screen.findByText('About one.')
  // This draft belongs to session "one": it must be gone in "two" and back on return.
  await userEvent.type(composer(), 'Unsent')
  showSession('two')
  await waitFor(() => expect(sessionOf('two')?.conversation_id).toBeTruthy())
  await connected()
  expect(screen.queryByText('About one.')).toBeNull()
  expect(composer().value).toBe('')

  // Ends the connection from the platform's side, after which the composer is disabled and a new
  // chat is offered.
  agent.sockets.close(4404)
  await screen.findByPlaceholderText('This chat is closed')
  await userEvent.click(await button('New chat'))
  // Index 2 is the third chat created: the first for "one", the second for "two", the third from
  // the button.
  await waitFor(() => expect(sessionOf('two')?.conversation_id).toBe([...agent.sessions.keys()][2]))

  showSession('one')
  await connected()
  await screen.findByText('About one.')
  expect(composer().value).toBe('Unsent')
  // Still three: going back to "one" resumed its chat and did not create a fourth.
  expect(agent.sessions.size).toBe(3)
})

it('keeps a card under the reply that made it, and says when its file is gone', async () => {
  const { agent, toasts } = await renderPanel()
  agent.replyWith(async (turn) => {
    await turn.callTool('show_media_card', {
      title: 'Handout',
      action: 'download',
      link: 'scribe-file://gone',
    })
    // A card without an action treats its link as an image, and an `http` one must not load.
    await turn.callTool('show_media_card', { title: 'Code', link: 'http://x.test/unencrypted.png' })
    turn.say('Here.')
  }, saying('Welcome.'))
  await ask('PDF')
  const log = vi.spyOn(telemetry, 'log')
  await userEvent.click(await button('Download'))
  expect(JSON.stringify(log.mock.calls)).toContain('media_card_download_requested')
  // Titles may hold details about a patient, so the log records the request without them.
  expect(JSON.stringify(log.mock.calls)).not.toContain('Handout')
  expect(toasts).toEqual(['This file is no longer available. Ask me to make it again.'])
  await ask('Thanks')
  await screen.findByText('Welcome.')
  // The cards were shown before the reply's text, yet have to stand under it and above the next
  // question.
  expect(screen.getByRole('complementary').textContent).toMatch(/Here\..*Handout.*Code.*Thanks/)
  expect(document.querySelector('img')).toBeNull()
})

it('loads a card’s image only from a host listed in the settings', async () => {
  const { agent } = await renderPanel()
  vi.spyOn(settings, 'agentPictureHosts', 'get').mockReturnValue('a.test, qr.test')
  const domain = settings.makerDomain
  // One subdomain of the maker's domain and one host from the setting, both over https.
  const known = [`https://content.${domain}/qr.png`, 'https://qr.test/a.png']
  // In order: the domain as a mere prefix, the domain as a user name before the real host, the
  // domain without a separating dot, a subdomain of a listed host, and a link that does not parse.
  // All five must be refused, as their query could carry patient details out.
  const unknown = [`${domain}.evil.test`, `${domain}@evil.test`, `evil${domain}`, 'asthma.qr.test', '[']
  agent.replyWith(async (turn) => {
    for (const link of [...known, ...unknown.map((host) => `https://${host}/?note=asthma`)])
      await turn.callTool('show_media_card', { title: 'Code', link })
  })
  await ask('QR code')
  expect(await screen.findAllByText(/was not loaded/)).toHaveLength(unknown.length)
  // Compares addresses and order, so an additional image would fail the test as well.
  expect(Array.from(document.querySelectorAll('img'), ({ src }) => src)).toEqual(known)
})

it('does not resume a chat that was dropped while another session was shown', async () => {
  const { agent, showSession } = await renderPanel()
  agent.replyWith(saying('About one.'))
  await ask('Hello')
  await screen.findByText('About one.')
  showSession('two')
  await waitFor(() => expect(sessionOf('two')?.conversation_id).toBeTruthy())
  dropAskAiChat('one')
  // The stored chat is removed by code that loads on demand, so it may still be there right after
  // the call.
  await waitFor(() => expect(Object.keys(sessionStorage).join()).not.toContain(':one'))
  // As the service answers when the session is opened again
  useAppStore.getState().setSessionV2Content('one', { conversation_id: null })
  showSession('one')
  // The fallback keeps the check from passing early: with no third chat yet, a missing id would
  // otherwise equal a missing entry.
  await waitFor(() => expect(sessionOf('one')?.conversation_id).toBe([...agent.sessions.keys()][2] ?? 'new'))
  expect(screen.queryByText('About one.')).toBeNull()
})

it('answers a choice in the order ticked, and a field whose pattern does not compile', async () => {
  const { agent, requests } = await renderPanel()
  const options = ['A', 'B'].map((label) => ({ label, value: label.toLowerCase() }))
  // The second pattern uses a named group in a syntax that JavaScript rejects; the field must
  // still accept an answer.
  agent.replyWith(
    (turn) => turn.ask('multi', { options }),
    (turn) => turn.ask('email_address', {}, { pattern: '(?P<name>.+)@' }),
    (turn) => turn.ask('otp', {}, { pattern: '^\\d{6}$' }),
  )
  await ask('Go')
  // B is ticked before A, which is why the expected answer is "b, a" and not the order of the
  // options.
  for (const name of ['B', 'A']) await userEvent.click(await screen.findByRole('checkbox', { name }))
  await userEvent.click(await button('Confirm'))
  // The blanks around the address are expected to be trimmed.
  await userEvent.type(await screen.findByLabelText('Email'), ' a@sample.test {Enter}')
  // Five digits against a pattern that wants six: Submit stays disabled and Enter sends nothing,
  // so only two requests are expected.
  await userEvent.type(await screen.findByLabelText('Enter the OTP'), '12345{Enter}')

  expect(await button('Submit')).toHaveProperty('disabled', true)
  expect(requests('/tools/').map(({ body }) => JSON.parse(body) as unknown)).toEqual([
    { tool_params: { multi: 'b, a' } },
    { tool_params: { email_address: 'a@sample.test' } },
  ])
})

it('shows which answer was picked, and accepts no question until it was sent', async () => {
  const { agent, server } = await renderPanel()
  const sending = gate()
  // Holds the answer's request until the gate opens, which leaves time to look at the state in
  // between.
  server.fail({ path: '/tools/', heldUntil: sending.opened })
  const options = ['Three days', 'A week'].map((label) => ({ label, value: label }))
  agent.replyWith((turn) => {
    turn.say('He needs rest.')
    turn.ask('pills', { text: 'How long?', options })
  }, saying('Noted.'))
  await ask('Go')
  await screen.findByText('How long?')
  await userEvent.click(await button('A week'))
  await screen.findByText('Thinking…')
  // Serves as a check, since `getByRole` throws when no such button is marked as pressed.
  screen.getByRole('button', { name: 'A week', pressed: true })
  // The picked answer is still on its way, so this question must remain a draft.
  await ask('And then?')
  expect(composer().value).toBe('And then?')
  sending.open()
  await screen.findByText('Noted.')
})

it.each([
  ['takes the focus from the composer', false],
  ['leaves the focus in a note that is being edited', true],
])('a question with a field %s', async (_title, isEditing) => {
  const { agent } = await renderPanel()
  // The `tabIndex` lets a plain `div` take the focus in the test's page.
  const note = Object.assign(document.createElement('div'), { contentEditable: 'true', tabIndex: 0 })
  document.body.append(note)
  onTestFinished(() => note.remove())
  agent.replyWith((turn) => {
    // Runs after the question was sent and before the field appears, as if the doctor had gone
    // back to the note.
    if (isEditing) note.focus()
    turn.ask('email_address', {})
  })
  await ask('Go')
  const field = await screen.findByLabelText('Email')
  expect(document.activeElement).toBe(isEditing ? note : field)
})

it.each([
  ['the composer', composer],
  ['a field outside the panel', focusedField],
])('a question with a field leaves a sentence in %s alone', async (_title, findField) => {
  const { agent } = await renderPanel()
  const { opened, open } = gate()
  agent.replyWith(async (turn) => {
    await opened
    turn.ask('email_address', {})
  })
  await ask('Go')
  const field = findField()
  // Typed into whatever has the focus, so "two" would land in the question's field if that had
  // taken it.
  await userEvent.keyboard('one ')
  open()
  await screen.findByLabelText('Email')
  await userEvent.keyboard('two')
  expect(field.value).toBe('one two')
})

it('attaches what is allowed, up to two files a message and five a chat', async () => {
  const { agent, toasts } = await renderPanel()
  const pickFiles = vi.spyOn(getPlatform().filePicker, 'pickFiles')
  const attach = async (...files: File[]) => {
    pickFiles.mockResolvedValueOnce(files)
    await userEvent.click(await button('Attach file'))
  }
  // Three at once are refused as a whole: none of them appears in the counts below.
  await attach(pdf('a'), pdf('b'), pdf('c'))
  // The types are judged one by one: the GIF is refused and "1" is kept, which with "2" makes the
  // first message's pair.
  await attach(pdf('x.gif', 'image/gif'), pdf('1', 'image/png'))
  await attach(pdf('2', 'image/png'))
  for (const round of [1, 2]) {
    agent.replyWith((turn) => turn.say(`Round ${round}: ${turn.question.files.length} files`))
    await userEvent.click(await button('Send'))
    await screen.findByText(`Round ${round}: 2 files`)
    // After the first round this pair is sent, making four files. After the second it would make 4
    // + 2 = 6, above the five allowed, so the last Send fails.
    await attach(pdf('3', 'image/png'), pdf('4', 'image/png'))
  }
  await userEvent.click(await button('Send'))

  expect(toasts).toEqual([
    'You can only upload up to 2 files at a time',
    'File type not supported: x.gif',
    'You can only upload up to 5 files per session',
  ])
  // Refused files stay attached, so that the doctor can remove one and try again.
  expect(await button('Remove 4')).toBeTruthy()
})

describe('dictation', () => {
  // A microphone that starts only when the test opens the gate, and has no stream until then. The
  // methods are replaced on the prototype, so the panel's own client uses them; `cancelRecording`
  // is merely watched and still runs.
  function slowMicrophone() {
    const { opened, open } = gate()
    let stream: MediaStream | null = null
    const client = TirsaSDK.prototype
    const start = vi.spyOn(client, 'startRecording').mockImplementation(async () => {
      await opened
      stream = {} as MediaStream
    })
    vi.spyOn(client, 'getRecordingStream').mockImplementation(() => stream)
    const end = vi.spyOn(client, 'endRecording').mockImplementation(() => {})
    return { open, start, end, cancel: vi.spyOn(client, 'cancelRecording') }
  }

  it("opens the doctor's microphone once, and closes it when the panel has closed meanwhile", async () => {
    await renderPanel()
    chooseMicrophone({ deviceId: 'headset', label: 'Headset' })
    // As after a restart
    useAppStore.getState().setSelectedMicrophone(null)
    const { open, start, cancel } = slowMicrophone()
    // Both clicks fall before the microphone has opened, and must start it once.
    await userEvent.dblClick(await button('Dictate'))
    await userEvent.click(await button('Collapse Ask AI'))
    // The microphone opens after the panel has closed, so the recording has to be cancelled and
    // not left running.
    open()
    await waitFor(() => expect(cancel).toHaveBeenCalledOnce())
    // Exactly one start, with the chosen device although the store no longer names it.
    expect(start.mock.calls).toMatchObject([[{ microphoneId: 'headset' }]])
  })

  it('is sent when the panel closes', async () => {
    await renderPanel()
    const { open, end } = slowMicrophone()
    // Opened in advance, so the dictation is already listening when the panel closes.
    open()
    await userEvent.click(await button('Dictate'))
    await screen.findByPlaceholderText('Listening…')
    act(() => askAiPanelStore.getState().close())
    // A running dictation is ended, not cancelled, so that what was said is still sent.
    expect(end).toHaveBeenCalledOnce()
  })
})
