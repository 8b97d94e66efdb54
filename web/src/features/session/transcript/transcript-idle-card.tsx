/*
 * Fills the transcript area before a recording with a heading, a short paragraph and three fixed
 * tips. The only state is whether the engine is starting this session: that flag swaps the heading
 * and the first sentence and takes the arrow away, while the closing sentence and the tips stay
 * the same.
 */
import { FileText, Paperclip, PenLine } from 'lucide-react'
import { useIsStarting } from '@/features/recording/engine'

/**
 * Each title doubles as the React key of its list item, so two tips must not share one. The wide
 * layout has three columns, one for each tip; a fourth would wrap onto a second row.
 */
const TIPS = [
  {
    Icon: Paperclip,
    title: 'Add context',
    text: 'Link past sessions or attach relevant files before you record.',
  },
  {
    Icon: PenLine,
    title: 'Take notes',
    text: 'Use + to open a blank note and type anything while you record.',
  },
  {
    Icon: FileText,
    title: 'Generate notes',
    text: 'After recording, use + to convert notes to any template.',
  },
]

export function TranscriptIdleCard({ sessionId }: { sessionId: string }) {
  const isStarting = useIsStarting(sessionId)
  return (
    <div className="@container relative flex min-h-0 flex-1 overflow-y-auto p-6 select-none">
      {!isStarting && (
        <img
          src="/assets/curved-arrow.svg"
          alt=""
          width={44}
          height={104}
          className="absolute top-3 right-44 hidden opacity-80 @2xl:block"
        />
      )}
      <section className="m-auto flex max-w-2xl flex-col items-center text-center">
        <h2 className="text-xl font-semibold">{isStarting ? 'Starting…' : 'Ready to transcribe'}</h2>
        <p className="mt-1.5 max-w-sm text-pretty text-ink-soft">
          {isStarting ? (
            'The recording begins in a moment. '
          ) : (
            <>
              Hit <strong className="font-medium text-ink">Start transcribing</strong> when your patient
              arrives.{' '}
            </>
          )}
          The transcript will appear here automatically.
        </p>
        <p className="mt-8 mb-5 flex w-full items-center gap-3 text-xs text-ink-faint before:flex-1 before:border-t after:flex-1 after:border-t">
          while you wait
        </p>
        <ul className="grid gap-3 text-left @lg:grid-cols-3">
          {TIPS.map(({ Icon, title, text }) => (
            <li key={title} className="rounded-lg bg-sunken p-3.5">
              <span className="flex items-center gap-2 font-medium">
                <Icon aria-hidden className="size-4 text-foreground-primary-default" />
                {title}
              </span>
              <p className="mt-1.5 text-xs leading-4.5 text-ink-soft">{text}</p>
            </li>
          ))}
        </ul>
      </section>
    </div>
  )
}
