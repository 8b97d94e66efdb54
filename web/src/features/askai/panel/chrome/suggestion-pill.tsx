import { Button, cn } from '@/core/ui'

interface SuggestionPillProps {
  label: string
  position: number
  onPick: (label: string, position: number) => void
  disabled?: boolean
  isPicked?: boolean
  className?: string
  animationDelayMs?: number
}

/** CSS leaves a box with wrapped text at its full width; this shrinks it to its longest line. */
function hugWrappedText(button: HTMLButtonElement | null): void {
  if (!button) return
  const text = document.createRange()
  text.selectNodeContents(button)
  if (text.getClientRects().length > 1)
    button.style.width = `${Math.ceil(text.getBoundingClientRect().width) + 2}px`
}

export function SuggestionPill({
  label,
  position,
  onPick,
  disabled,
  isPicked,
  className,
  animationDelayMs = 0,
}: SuggestionPillProps) {
  return (
    <Button
      // A new label starts from its natural width again
      key={label}
      ref={hugWrappedText}
      variant="outline"
      disabled={disabled}
      aria-pressed={isPicked || undefined}
      style={{ animationDelay: `${animationDelayMs}ms` }}
      className={cn(
        'box-content h-auto max-w-[calc(100%-1.625rem)] rounded-xl px-3 py-1.5 text-left text-[13px] font-normal whitespace-normal',
        isPicked && 'border-primary bg-background-primary-subtle text-foreground-primary-default',
        className,
      )}
      onClick={() => onPick(label, position)}
    >
      {label}
    </Button>
  )
}
