/*
 * Draws two cards with pulsing dots between them: a microphone with moving bars, then a file with
 * lines. It has no props or state, and the arrays below set how many parts there are and how their
 * animations are staggered. The whole drawing is hidden from screen readers, so the text beside it
 * must carry the meaning.
 */
import { File, Mic } from 'lucide-react'
import './analysing-animation.css'

/**
 * One bar per entry, in seconds. The heights repeat every three bars: 10, 15 and 20 pixels.
 */
const BAR_DELAYS = [0, 0.08, 0.16, 0.12, 0.2, 0.24]
const DOT_DELAYS = [0, 0.2, 0.4]
/**
 * The widths also serve as React keys, so they must differ. The lines start 0, 0.12 and 0.24
 * seconds in.
 */
const LINE_WIDTHS = ['100%', '70%', '85%']

const card = 'flex h-14 items-center gap-2.5 rounded-lg border bg-surface px-4 shadow-card'

/** Speech turning into a note. */
export function AnalysingAnimation() {
  return (
    <div aria-hidden className="flex items-center gap-4 text-primary xl:scale-110">
      <div className={card}>
        <Mic className="size-5" />
        <div className="flex items-center gap-0.75">
          {BAR_DELAYS.map((delay, index) => (
            <span
              key={index}
              className="w-0.75 animate-logo-bar rounded-full bg-current"
              style={{ height: 10 + 5 * (index % 3), animationDelay: `${delay}s` }}
            />
          ))}
        </div>
      </div>
      <div className="flex gap-1.5">
        {DOT_DELAYS.map((delay) => (
          <span
            key={delay}
            className="size-1.5 animate-pulse rounded-full bg-current"
            style={{ animationDelay: `${delay}s` }}
          />
        ))}
      </div>
      <div className={card}>
        <File className="size-5" />
        <div className="flex w-12 flex-col gap-1.5">
          {LINE_WIDTHS.map((width, index) => (
            <span
              key={width}
              className="analysing-line h-0.75 rounded-full bg-current opacity-60"
              style={{ width, animationDelay: `${index * 0.12}s` }}
            />
          ))}
        </div>
      </div>
    </div>
  )
}
