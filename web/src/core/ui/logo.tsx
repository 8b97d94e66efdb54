import { cn } from './cn'

/** Height of the five bars and their animation delays, so that the wave runs from the centre outwards. */
const bars = [
  { height: 10, delay: 300 },
  { height: 18, delay: 150 },
  { height: 26, delay: 0 },
  { height: 18, delay: 150 },
  { height: 10, delay: 300 },
]

/** The product's logo: five sound bars, which can be animated as a loading indicator. */
export function LogoMark({ moving = false, className }: { moving?: boolean; className?: string }) {
  return (
    <svg viewBox="0 0 32 32" aria-hidden className={cn('size-8 fill-primary', className)}>
      {bars.map(({ height, delay }, index) => (
        <rect
          key={index}
          x={2.25 + index * 6}
          y={(32 - height) / 2}
          width={3.5}
          height={height}
          rx={1.75}
          className={moving ? 'origin-center animate-logo-bar [transform-box:fill-box]' : undefined}
          style={moving ? { animationDelay: `${delay}ms` } : undefined}
        />
      ))}
    </svg>
  )
}

export function Logo({ className }: { className?: string }) {
  return (
    <span role="img" aria-label="nalvo.scribe" className={cn('inline-flex items-center gap-2', className)}>
      <LogoMark className="size-6" />
      <span aria-hidden className="text-lg font-semibold tracking-tight">
        nalvo<span className="text-primary">.</span>scribe
      </span>
    </span>
  )
}
