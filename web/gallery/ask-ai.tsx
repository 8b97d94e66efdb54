/*
 * Draws a reply once for each state in one column, and a citation card for each reference in the
 * other. Each reply is the finished one with a few fields replaced. Retrying and picking do
 * nothing here, so the states stay as they are given.
 */
import '@/features/askai/panel/chrome/ask-ai.css'
import { AskAiQuickReplies } from '@/features/askai/chat/reply/quick-replies'
import { AskAiCitationCard } from '@/features/askai/chat/reply/reference-chip'
import { AskAiReplyView } from '@/features/askai/chat/reply/reply-view'
import type { AskAiReference, AskAiReferenceDetail, AskAiReply } from '@/features/askai/chat/reply/types'

const references: AskAiReference[] = [
  { id: 'hb', kind: 'record', icon: 'lab', label: 'Blood count' },
  { id: 'letter', kind: 'document', icon: 'pdf', label: 'Referral letter.pdf' },
  { id: 'visit', kind: 'session', icon: 'session', label: 'Visit of 16 Nov' },
  { id: 'loading', kind: 'website', icon: 'web', label: 'Still loading' },
]

/**
 * Keyed by the ids of the references. `loading` has no entry, so its card gets an undefined
 * detail.
 */
const details = new Map<string, AskAiReferenceDetail>([
  ['hb', { title: 'Haemoglobin', value: '11.2 g/dL', meta: 'Sample Lab, 2 Dec', note: 'Below the range.' }],
  ['letter', { page: 2, excerpt: 'Tired for three months.', meta: 'Attached today' }],
  ['visit', { meta: '16 Nov', snippet: 'Started on iron.' }],
])

/**
 * Each `{{r:id}}` in the text names a reference above. `loading` is not cited, so it is seen only
 * as a card.
 */
const done: AskAiReply = {
  text: 'His **haemoglobin** is low{{r:hb}}, and he has been tired for months{{r:letter}}{{r:visit}}.',
  status: 'done',
  references,
  isSlow: false,
  isRetrying: false,
  failureKind: null,
  failedTries: 0,
}

/**
 * Laid over `done`: the empty one is the finished reply itself, and a field left out keeps its
 * finished value. The two `stalled` ones differ only in `failedTries`, 0 against 2. The list is
 * fixed, so the index can serve as the key.
 */
const states: Partial<AskAiReply>[] = [
  {},
  { status: 'thinking' },
  { status: 'thinking', isSlow: true },
  { status: 'streaming', isRetrying: true },
  { status: 'interrupted', text: '', failureKind: 'stalled' },
  { status: 'interrupted', text: '', failureKind: 'stalled', failedTries: 2 },
  { status: 'interrupted', text: '', failureKind: 'offline' },
  { status: 'interrupted', text: '', failureKind: 'closed' },
]

const doNothing = () => {}

/** The states of a reply that are hard to bring about in the application. */
export function AskAiScreen() {
  return (
    <div className="flex min-h-dvh gap-10 bg-surface p-6">
      <div className="flex w-96 flex-col gap-3">
        {states.map((state, index) => (
          <AskAiReplyView key={index} reply={{ ...done, ...state }} details={details} onRetry={doNothing} />
        ))}
        <AskAiQuickReplies replies={[]} phase="loading" onPick={doNothing} />
      </div>
      <div className="flex w-70 flex-col gap-3 text-xs">
        {references.map((reference) => (
          <div key={reference.id} className="rounded-lg border p-3">
            <AskAiCitationCard reference={reference} detail={details.get(reference.id)} />
          </div>
        ))}
      </div>
    </div>
  )
}
