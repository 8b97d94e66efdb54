/*
 * Renders one tab of the strip, which is either a button that selects it or, during a rename, a
 * text box in its place. An active, closable tab that isn't loading also gets rename and remove
 * buttons, which go through a portal into the host that the tab bar provides. Starting a rename
 * hides those buttons, and ending it restores them and, after a key press, returns the focus to
 * the tab. The new name is only reported; the label changes when the parent passes a new `tab`.
 */
import { Pencil, X } from 'lucide-react'
import { useEffect, useRef, useState, type KeyboardEventHandler, type ReactNode } from 'react'
import { createPortal, flushSync } from 'react-dom'
import { cn, Spinner, TooltipContent, TooltipRoot, TooltipTrigger } from '@/core/ui'
import type { SessionTab } from './session-tab'

interface NoteTabProps {
  tab: SessionTab
  isActive: boolean
  /** Its place in the strip. */
  order: number
  /** A tab list may hold only tabs, so the buttons are rendered here, and `order` puts them beside their tab. */
  controlsHost: HTMLElement | null
  onSelect: () => void
  onKeyDown: KeyboardEventHandler
  onRename: (name: string) => void
  onRemove: () => void
}

export function NoteTab(props: NoteTabProps) {
  const { tab, isActive, order, controlsHost, onSelect, onKeyDown, onRename, onRemove } = props
  const [isRenaming, setIsRenaming] = useState(false)
  const element = useRef<HTMLDivElement>(null)
  // Renaming hides the buttons too, so a rename can't be started twice or the tab removed from
  // here while its name is being typed.
  const hasControls = tab.closable && isActive && !tab.loading && !isRenaming

  useEffect(() => {
    // This is the DOM element and hides the `tab` prop inside the effect.
    const tab = element.current
    const strip = tab?.closest('.note-tab-strip')
    if (!isActive || !tab || !strip) return undefined
    // Also when the strip narrows, as it does when the assistant's panel opens.
    const observer = new ResizeObserver(() =>
      tab.scrollIntoView({ behavior: 'smooth', block: 'nearest', inline: 'nearest' }),
    )
    // The observer also reports once at the start, which is what scrolls a newly activated tab
    // into view. Inactive tabs returned above, so they don't compete for the scroll position.
    observer.observe(strip)
    return () => observer.disconnect()
  }, [isActive])

  // After a blur the focus is already going elsewhere, so it is left alone. After Enter or Escape
  // it would be lost with the input.
  const endRename = (byKeyboard: boolean) => {
    if (!byKeyboard) return setIsRenaming(false)
    // The input had the focus; pass it to the tab that replaces it.
    flushSync(() => setIsRenaming(false))
    // Works only because `flushSync` has put the tab button back into the DOM. The rename and
    // remove buttons can't be found by mistake, as their portal lies outside this element.
    element.current?.querySelector('button')?.focus()
  }

  return (
    <div
      ref={element}
      role="presentation"
      style={{ order }}
      className={cn(
        'flex h-10 shrink-0 items-center border-b-2 whitespace-nowrap',
        isActive ? 'border-primary font-semibold text-ink' : 'border-transparent font-medium text-ink-soft',
        hasControls && 'scroll-mr-12',
      )}
    >
      {isRenaming ? (
        <RenameBox label={tab.label} onRename={onRename} onEnd={endRename} />
      ) : (
        <button
          type="button"
          role="tab"
          aria-selected={isActive}
          data-focus-fallback={isActive || undefined}
          tabIndex={isActive ? 0 : -1}
          disabled={tab.loading}
          onClick={({ detail, currentTarget }) => {
            // With the focus, the next key would draw the keyboard's ring around a tab that was clicked
            if (detail) currentTarget.blur()
            // A click made with Enter or Space has a `detail` of 0, so it skips the blur and
            // keyboard users keep their place.
            onSelect()
          }}
          onKeyDown={onKeyDown}
          className={cn(
            'flex h-full items-center gap-2 rounded-sm px-2 transition-colors focus-visible:-outline-offset-4',
            'not-disabled:hover:text-ink disabled:cursor-not-allowed disabled:opacity-60',
            hasControls && 'pr-1',
          )}
        >
          <span className="max-w-56 truncate">{tab.label}</span>
          {tab.loading && <Spinner className="size-3.5" />}
        </button>
      )}
      {hasControls &&
        controlsHost &&
        createPortal(
          <div style={{ order }} className="flex h-10 shrink-0 items-center border-b-2 border-primary">
            <TabControl label="Rename notes" onClick={() => setIsRenaming(true)}>
              <Pencil className="size-3" />
            </TabControl>
            <TabControl label="Remove notes" onClick={onRemove}>
              <X className="size-3.5" />
            </TabControl>
          </div>,
          controlsHost,
        )}
    </div>
  )
}

/**
 * The tooltip's text takes the same click handler as the button, so a click that lands on the
 * label works too.
 */
function TabControl({
  label,
  onClick,
  children,
}: {
  label: string
  onClick: () => void
  children: ReactNode
}) {
  return (
    <TooltipRoot>
      <TooltipTrigger>
        <button
          type="button"
          aria-label={label}
          onClick={onClick}
          className="grid size-6 place-items-center rounded-sm text-ink-faint hover:bg-hover hover:text-ink focus-visible:-outline-offset-2"
        >
          {children}
        </button>
      </TooltipTrigger>
      <TooltipContent sideOffset={4} className="cursor-pointer" onClick={onClick}>
        {label}
      </TooltipContent>
    </TooltipRoot>
  )
}

function RenameBox(props: {
  label: string
  onRename: (name: string) => void
  onEnd: (byKeyboard: boolean) => void
}) {
  // The label is read only when the box opens; a later change to it doesn't overwrite what is
  // being typed.
  const [text, setText] = useState(props.label)
  const input = useRef<HTMLInputElement>(null)
  // Removing the input blurs it, which must not submit a second time.
  const hasEnded = useRef(false)
  // Selects the whole old name, so that typing replaces it.
  useEffect(() => {
    input.current?.focus()
    input.current?.select()
  }, [])

  // The single way out for Enter, Escape and blur. The flag is set before the callbacks because
  // `onEnd` may remove the input synchronously, and the blur from that would come back in here.
  const end = (name: string, byKeyboard = false) => {
    if (hasEnded.current) return
    hasEnded.current = true
    // An empty name means no rename: Escape passes one on purpose, and a box with only spaces is
    // trimmed to one. “ Plan ” is reported as “Plan”, and an unchanged name is reported as well.
    if (name) props.onRename(name)
    props.onEnd(byKeyboard)
  }
  return (
    <input
      ref={input}
      aria-label="Note name"
      value={text}
      onChange={(event) => setText(event.target.value)}
      onBlur={() => end(text.trim())}
      onKeyDown={(event) => {
        // While an input method is composing, Enter accepts the suggested characters and must not
        // end the rename.
        if (event.key === 'Enter' && !event.nativeEvent.isComposing) end(text.trim(), true)
        else if (event.key === 'Escape') end('', true)
      }}
      className="mx-1.5 box-content h-6 max-w-[24ch] min-w-[2ch] rounded-sm bg-surface px-1.5 field-sizing-content outline-offset-0"
    />
  )
}
