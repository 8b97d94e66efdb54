/*
 * The print button of the footer, with a popover to choose between a standard and a compact
 * layout. A choice closes the popover, is remembered as the setting if it differs from the stored
 * one, and starts the print. Until the promise of onPrint settles, the button shows a spinner and
 * the popover cannot be opened again, so one note is not printed twice by an impatient press.
 */
import { Printer } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { useAppStore } from '@/core/store'
import { Badge, Button, Popover, PopoverContent, PopoverTrigger, Spinner } from '@/core/ui'
import { useCompactPrint } from '@/features/print'
import { WithTooltip } from '../with-tooltip'
import { footerButtonLook, footerLabelLook } from './session-footer'

/**
 * `lines` is how many strokes the small drawing of a page gets: seven look denser than four.
 */
const LAYOUTS = [
  { compact: false, title: 'Print standard', detail: 'Full spacing, every section in full', lines: 4 },
  {
    compact: true,
    title: 'Print compact',
    detail: 'Sections collapse to single lines, fewer pages',
    lines: 7,
  },
]

interface PrintModePopoverProps {
  disabled: boolean
  disabledTooltip?: string | undefined
  /** What the doctor should know before printing. */
  notice?: ReactNode
  /** Resolves once the print dialog opens, which takes seconds on a slow network. */
  onPrint: (compact: boolean) => Promise<void>
}

export function PrintModePopover({ disabled, disabledTooltip, notice, onPrint }: PrintModePopoverProps) {
  const [isOpen, setIsOpen] = useState(false)
  const [isPreparing, setIsPreparing] = useState(false)
  // A setting that was never stored counts as the standard layout.
  const stored = useAppStore((state) => state.appConfig.print_compact ?? false)
  const { updateCompactPrint } = useCompactPrint()

  // The print gets the chosen layout directly, so it does not wait for the setting to be saved.
  // The preparing state ends on failure too; otherwise the popover could not be opened again.
  const choose = (compact: boolean) => {
    setIsOpen(false)
    if (compact !== stored) void updateCompactPrint(compact)
    setIsPreparing(true)
    void onPrint(compact).finally(() => setIsPreparing(false))
  }

  // A popover that is open when the button becomes disabled is hidden at once. While a print is
  // being prepared, a request to open is turned into "closed", but the button itself stays
  // enabled.
  return (
    <Popover open={isOpen && !disabled} onOpenChange={(open) => setIsOpen(open && !isPreparing)}>
      <WithTooltip text={disabled && disabledTooltip}>
        <PopoverTrigger asChild>
          <Button variant="outline" className={footerButtonLook} disabled={disabled}>
            {isPreparing ? <Spinner /> : <Printer />}
            <span className={footerLabelLook}>Print</span>
          </Button>
        </PopoverTrigger>
      </WithTooltip>
      <PopoverContent side="top" align="start" aria-label="Print layout" className="p-1">
        {/* No wider than the layouts */}
        <div className="w-0 min-w-full">{notice}</div>
        {LAYOUTS.map(({ compact, title, detail, lines }) => (
          <button
            key={title}
            type="button"
            onClick={() => choose(compact)}
            className="flex w-full items-center gap-3 rounded-sm p-2 text-left hover:bg-ink/10 focus-visible:-outline-offset-2"
          >
            <span
              aria-hidden
              className="flex h-10 w-8 flex-col justify-between rounded-xs border border-line-strong bg-surface p-1.5"
            >
              {Array.from({ length: lines }, (_, line) => (
                <span key={line} className="border-t border-ink-faint last:w-2/3" />
              ))}
            </span>
            <span>
              <span className="flex items-center gap-2 font-medium">
                {title}
                {compact === stored && <Badge tone="primary">Selected</Badge>}
              </span>
              <span className="text-xs text-ink-soft">{detail}</span>
            </span>
          </button>
        ))}
      </PopoverContent>
    </Popover>
  )
}
