/*
 * Measures what one streamed chunk costs in a long chat. run mounts the real chat view, whose Chat
 * component passes its store out to the waiting promise, then fills the store with finished
 * replies and feeds a new reply word by word through onMessageChunk. The last step renders plain
 * Markdown into the same root, which removes the chat, so it has to follow the streaming and the
 * count of answers.
 */
import { use, useEffect } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import Markdown from 'react-markdown'
import { PlatformProvider } from '@/core/platform/react'
import '@/core/ui/theme/theme.css'
import { onMessageChunk } from '@/features/askai/binding/messages/reply-events'
import { createAssistantRuntime, type AssistantContext } from '@/features/askai/binding/runtime'
import type { AssistantStore } from '@/features/askai/binding/store/assistant-store'
import { BindingContext, VantriProvider } from '@/features/askai/binding/vantri-provider'
import { useAskAiBridge } from '@/features/askai/bridge/use-ask-ai-bridge'
import { AskAiChatView } from '@/features/askai/chat/view/chat-view'
import { AskAiPanelShell } from '@/features/askai/panel/chrome/panel-shell'
import type { Bench } from './bench'
import { nextFrame, timeWithLayout, timesRow } from './timing'

const REPLIES = 100
const ANSWER = [
  'The picture fits a **viral upper respiratory tract infection**: five days of dry cough, and a clear chest.',
  '- **Paracetamol 650 mg** up to three times a day\n- Warm salt water gargles\n- No antibiotic for now',
  'Ask him to come back if the fever lasts beyond three more days, or at once if he becomes breathless.',
].join('\n\n')

const doNothing = () => {}

function Chat({ onStore }: { onStore: (store: AssistantStore) => void }) {
  const { store } = use(BindingContext)!
  // The effect returns what onStore returns, so onStore has to return nothing: React would take a
  // function for the cleanup. A repeated call has no effect on run, as a promise settles once.
  useEffect(() => onStore(store), [onStore, store])
  const bridge = useAskAiBridge('bench')
  return (
    <AskAiChatView
      bridge={bridge}
      prefetchedInitialMessage={null}
      canDictate
      canAttach
      onNewChat={doNothing}
    />
  )
}

/** Script, style and layout of each step. */
async function timeSteps<T>(steps: T[], step: (value: T) => void): Promise<number[]> {
  const times: number[] = []
  for (const value of steps) {
    await nextFrame()
    // flushSync makes React render inside the timed call; otherwise the work could be put off
    // until after the clock has stopped.
    times.push(timeWithLayout(() => flushSync(() => step(value))))
  }
  return times
}

export default {
  title: 'Ask AI chat',
  async run() {
    const root = createRoot(document.body.appendChild(document.createElement('div')))
    const store = await new Promise<AssistantStore>((resolve) =>
      root.render(
        <PlatformProvider>
          <AskAiPanelShell isShown widthPx={416} header={null}>
            <VantriProvider agentId="bench" autoStart={false}>
              <Chat onStore={resolve} />
            </VantriProvider>
          </AskAiPanelShell>
        </PlatformProvider>,
      ),
    )
    const chat = Array.from({ length: REPLIES }).flatMap((_, i) => [
      { id: `question-${i}`, role: 'user' as const, content: 'What do you think?', isStored: true },
      { id: `reply-${i}`, role: 'assistant' as const, content: ANSWER, isStored: true },
    ])
    // Rendered before any timing starts, so the first chunk does not pay for the 200 stored
    // messages.
    flushSync(() => store.setState({ sessionId: 's', chats: { s: chat } }))

    const ctx = {
      store,
      runtime: createAssistantRuntime(),
      sdk: { isConnected: () => true },
    } as AssistantContext
    // Each piece keeps the white space after it, so the pieces join up to exactly the same text,
    // line breaks included.
    const words = `${ANSWER}\n\n`.repeat(4).match(/\S+\s*/g)!
    const streamed = await timeSteps(words, (text) =>
      onMessageChunk(ctx, { messageId: 'new', data: { text } }),
    )
    // All chunks carry the id 'new' and so make one more answer, 101 in all.
    if (document.querySelectorAll('.ask-ai-answer').length !== REPLIES + 1)
      throw new Error('A reply is missing')
    // The words only set the number of rounds, ten. New elements each time make React render the
    // replies again.
    const plain = await timeSteps(words.slice(0, 10), () =>
      root.render(Array.from({ length: REPLIES }, (_, i) => <Markdown key={i}>{ANSWER}</Markdown>)),
    )
    return [
      timesRow(`A chunk streamed into a chat of ${REPLIES} replies`, streamed, 16),
      timesRow('Parsing every reply again, for comparison', plain),
    ]
  },
} satisfies Bench
