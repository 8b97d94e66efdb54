/** Components shared by the queue and the session history. */
import { EllipsisVertical } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import {
  Avatar,
  Button,
  cn,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuTrigger,
  Hint,
  Spinner,
} from '@/core/ui'

interface ListRowProps {
  avatar: ReactNode
  /**
   * Also marks the row with data-jump-active, by which ScrollList finds it for its "Jump to
   * selected" button.
   */
  isSelected: boolean
  /**
   * Dims the row and tells assistive technology, but the button still takes focus and calls
   * onClick. The owner decides what a click does then.
   */
  isDisabled?: boolean
  onClick: () => void
  /** Icons and buttons at the right; using them doesn't click the row. */
  trailing: ReactNode
  children: ReactNode
}

/**
 * The trailing controls are siblings of the row's button, because buttons must not be nested. The
 * highlight is therefore on the outer element, so that it covers both. Where a state is false, "||
 * undefined" leaves the attribute out instead of writing "false".
 */
export function ListRow({
  avatar,
  isSelected,
  isDisabled = false,
  onClick,
  trailing,
  children,
}: ListRowProps) {
  // The avatar is hidden once the surrounding container is at most 15.5rem wide, which leaves the
  // room to the text. ScrollList provides such a container.
  return (
    <div
      data-jump-active={isSelected || undefined}
      className={cn(
        'relative flex h-full items-center rounded-md pr-0.5',
        isSelected
          ? 'bg-primary/10 before:absolute before:inset-y-2 before:left-0 before:w-[3px] before:rounded-full before:bg-primary'
          : !isDisabled && 'hover:bg-hover has-aria-expanded:bg-hover',
      )}
    >
      <button
        type="button"
        aria-current={isSelected || undefined}
        aria-disabled={isDisabled || undefined}
        onClick={onClick}
        className="flex min-w-0 flex-1 items-center gap-2 self-stretch rounded-md py-1.5 pl-2 text-left -outline-offset-2 aria-disabled:cursor-default! aria-disabled:opacity-60"
      >
        <Avatar className="@max-[15.5rem]:hidden">{avatar}</Avatar>
        <span className="min-w-0 flex-1 text-xs text-ink-soft">{children}</span>
      </button>
      {trailing}
    </div>
  )
}

/** One line with an ellipsis; the tooltip appears only when the text is truncated. */
function OneLine({ text, className }: { text: string; className?: string }) {
  // Measured as the pointer enters, not on each render: that spares long lists the layout reads,
  // and a resized sidebar is taken into account at the next hover. A text 240 pixels wide in a
  // line of 180 counts as cut.
  const [isCut, setIsCut] = useState(false)
  return (
    <Hint text={isCut && text}>
      <span
        className={cn('block truncate', className)}
        onPointerEnter={({ currentTarget: line }) => setIsCut(line.scrollWidth > line.clientWidth)}
      >
        {text}
      </span>
    </Hint>
  )
}

export const RowTitle = ({ text }: { text: string }) => (
  <OneLine text={text} className="text-sm font-medium text-ink" />
)

/**
 * Not modal, so the rest of the page can still be used and scrolled while the menu is open. The
 * trigger shows only an icon, which makes the label its sole accessible name.
 */
export function RowMenu({ label, children }: { label: string; children: ReactNode }) {
  return (
    <DropdownMenu modal={false}>
      <DropdownMenuTrigger asChild>
        <Button variant="quiet" size="icon-sm" aria-label={label} className="w-6">
          <EllipsisVertical />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start">{children}</DropdownMenuContent>
    </DropdownMenu>
  )
}

/**
 * The children end up inside a paragraph, so they must be inline content; a div or a list would be
 * invalid there.
 */
export function ListMessage({ title, children }: { title?: string; children?: ReactNode }) {
  return (
    <div className="px-4 py-8 text-center">
      {title && <p className="font-medium">{title}</p>}
      {children && <p className="mt-1 text-xs text-pretty text-ink-soft">{children}</p>}
    </div>
  )
}

export function ListLoading({ text }: { text: string }) {
  return (
    <p className="flex items-center justify-center gap-2 px-4 py-8 text-ink-soft">
      <Spinner />
      {text}
    </p>
  )
}

/**
 * The alert role has screen readers announce the error as soon as it appears.
 */
export function ListError({ text, onRetry }: { text: string; onRetry: () => void }) {
  return (
    <div role="alert" className="flex flex-col items-center gap-2 px-4 py-6 text-center text-danger">
      {text}
      <Button variant="outline" size="sm" onClick={onRetry}>
        Try again
      </Button>
    </div>
  )
}
