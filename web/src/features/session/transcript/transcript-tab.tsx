/*
 * Chooses the content of the transcript tab from the phase of the session and, during processing,
 * from whether there is text yet. Idle shows the card with tips, recording and paused show a
 * waiting panel, and what remains goes to the reader, which handles errors and languages itself.
 */
import type { ReactNode } from 'react'
import { useSession } from '@/core/store'
import { Spinner } from '@/core/ui'
import { transcriptOnDisplay } from '@/features/note'
import { TranscriptReader } from '../on-demand'
import { TranscriptIdleCard } from './transcript-idle-card'
import type { TranscriptProps } from './transcript-reader'

/** What to expect before and during the recording, and the transcript afterwards. */
export function TranscriptTab({ sessionId, errorAction }: TranscriptProps) {
  // A session that is not in the store counts as idle, so it gets the tips rather than the
  // reader's error panel.
  const phase = useSession(sessionId, (session) => session?.phase ?? 'idle')
  // Null and '' both become false, so an empty transcript keeps the spinner up until processing
  // ends.
  const hasText = useSession(sessionId, (session) => Boolean(transcriptOnDisplay(session)?.content))

  if (phase === 'idle') return <TranscriptIdleCard sessionId={sessionId} />
  if (phase === 'recording')
    return (
      <Waiting title="Recording in progress" text="The transcript will be ready once you end the session">
        <img src="/assets/mic-recording.svg" alt="" width={100} height={100} />
      </Waiting>
    )
  if (phase === 'paused')
    return (
      <Waiting title="Recording paused" text="Resume when you're ready to continue">
        <img src="/assets/mic-paused.svg" alt="" width={100} height={100} />
      </Waiting>
    )
  // Once there is text, processing falls through to the reader, so the doctor need not wait for
  // the phase to change.
  if (phase === 'processing' && !hasText)
    return (
      <Waiting title="Generating transcript" text="Your transcript will appear here soon">
        <Spinner className="size-9 text-primary" />
      </Waiting>
    )
  return <TranscriptReader sessionId={sessionId} errorAction={errorAction} />
}

/**
 * The box is 100 px at the default font size, as large as the images, so the heading keeps its
 * place when the smaller spinner follows them.
 */
function Waiting({ title, text, children }: { title: string; text: string; children: ReactNode }) {
  return (
    <section aria-live="polite" className="m-auto flex flex-col items-center p-6 text-center select-none">
      <div className="mb-3 grid size-25 place-items-center">{children}</div>
      <h2 className="text-lg font-semibold">{title}</h2>
      <p className="mt-1 text-ink-soft">{text}</p>
    </section>
  )
}
