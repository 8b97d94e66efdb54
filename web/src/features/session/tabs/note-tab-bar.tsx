/*
 * Draws the session's tabs in a strip that scrolls sideways, with an optional add button and
 * trailing content beside it. The parent owns the list and the active id; clicks and renames go
 * back to it through callbacks. Each tab gets its index as CSS order and a shared host element
 * outside the tab list, into which the active one renders its buttons. Arrow keys move the focus
 * through the DOM without touching the selection, and data attributes on the strip tell the style
 * sheet on which sides more tabs are hidden.
 */
import { Plus } from 'lucide-react'
import { useEffect, useRef, useState, type KeyboardEvent, type ReactNode, type WheelEvent } from 'react'
import {
  Button,
  Popover,
  PopoverContent,
  PopoverTrigger,
  TooltipContent,
  TooltipRoot,
  TooltipTrigger,
} from '@/core/ui'
import { askAiPanelWidth } from '@/features/askai'
import { NoteTab } from './note-tab'
import type { SessionTab } from './session-tab'
import './note-tab-bar.css'

interface NoteTabBarProps {
  tabs: readonly SessionTab[]
  activeTabId: string
  onTabChange: (id: string) => void
  onRenameTab: (id: string, name: string) => void
  onDeleteTab: (tab: SessionTab) => void
  showAddButton?: boolean
  addButtonLabel?: string
  /**
   * Receives a function that closes the popover, to be called once a choice is made.
   */
  renderAddPopoverContent: (close: () => void) => ReactNode
  /** Placed at the end of the strip. */
  trailing?: ReactNode
}

export function NoteTabBar(props: NoteTabBarProps) {
  const { tabs, activeTabId, showAddButton = false, addButtonLabel = 'Add or convert' } = props
  // State and not a ref: the host is null during the first render, and setting it triggers the
  // second one, in which the active tab can open its portal.
  const [controlsHost, setControlsHost] = useState<HTMLElement | null>(null)
  const strip = useRef<HTMLDivElement>(null)
  // After every render, as the tabs' widths may have changed
  useEffect(() => {
    const element = strip.current!
    // An observer reports once as soon as it starts to observe, so the marks are also set when the
    // strip itself kept its size.
    const observer = new ResizeObserver(() => markHiddenSides(element))
    observer.observe(element)
    return () => observer.disconnect()
  })
  return (
    <div className="flex shrink-0 items-center gap-1 border-b px-2">
      <div
        ref={strip}
        className="note-tab-strip -mb-px flex"
        onWheel={scrollSideways}
        onScroll={({ currentTarget }) => markHiddenSides(currentTarget)}
      >
        <div role="tablist" aria-label="Session" className="contents">
          {tabs.map((tab, index) => (
            <NoteTab
              key={tab.id}
              tab={tab}
              order={index}
              controlsHost={controlsHost}
              isActive={tab.id === activeTabId}
              onSelect={() => props.onTabChange(tab.id)}
              onKeyDown={moveFocus}
              onRename={(name) => props.onRenameTab(tab.id, name)}
              onRemove={() => props.onDeleteTab(tab)}
            />
          ))}
        </div>
        <div ref={setControlsHost} className="contents" />
      </div>
      {showAddButton && <AddButton label={addButtonLabel} renderContent={props.renderAddPopoverContent} />}
      <div className="ml-auto flex shrink-0 items-center">{props.trailing}</div>
    </div>
  )
}

/**
 * One pixel of tolerance absorbs fractional scroll positions. With 500 px of tabs in a 300 px
 * strip, position 0 marks only the end (300 < 499), position 100 marks both sides, and position
 * 200 marks only the start (500 < 499 is false).
 */
function markHiddenSides(strip: HTMLElement): void {
  const { scrollLeft, scrollWidth, clientWidth } = strip
  strip.toggleAttribute('data-more-before', scrollLeft > 1)
  strip.toggleAttribute('data-more-after', scrollLeft + clientWidth < scrollWidth - 1)
}

/** The strip has no scroll bar, and most mice have no sideways wheel. */
function scrollSideways({ currentTarget: strip, deltaX, deltaY }: WheelEvent): void {
  // A wheel or touchpad that reports sideways movement is left to the browser, which scrolls the
  // strip itself.
  if (deltaX === 0) strip.scrollLeft += deltaY
}

/** The arrow keys move between the tabs; Enter or Space selects one. */
function moveFocus(event: KeyboardEvent): void {
  const strip = event.currentTarget.closest('[role=tablist]')
  // Loading tabs are disabled and so are skipped, and a tab that is being renamed has no button to
  // find.
  const tabs = [...(strip?.querySelectorAll<HTMLElement>('[role=tab]:enabled') ?? [])]
  const index = tabs.findIndex((tab) => tab === event.currentTarget)
  // With three tabs, ArrowRight on the last gives 3 % 3 = 0, the first. ArrowLeft on the first
  // gives -1, which `at` reads as the last, just as for End.
  const target = { ArrowLeft: index - 1, ArrowRight: (index + 1) % tabs.length, Home: 0, End: -1 }[event.key]
  if (target === undefined) return
  // Keeps the browser from scrolling on these keys. Other keys have returned above, so Enter and
  // Space still click the button.
  event.preventDefault()
  tabs.at(target)?.focus()
}

/**
 * Popover button whose content gets a function to close it. Both open states live here, so the
 * tooltip can give way to the popover.
 */
function AddButton(props: { label: string; renderContent: (close: () => void) => ReactNode }) {
  const [isOpen, setIsOpen] = useState(false)
  // Tracked by pointer events alone, so focus that returns to the button when the popover closes
  // does not bring up the tooltip.
  const [isHovered, setIsHovered] = useState(false)
  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <TooltipRoot open={isHovered && !isOpen}>
        <TooltipTrigger>
          <PopoverTrigger asChild>
            <Button
              variant="quiet"
              size="icon-sm"
              aria-label={props.label}
              onPointerEnter={() => setIsHovered(true)}
              onPointerLeave={() => setIsHovered(false)}
            >
              <Plus />
            </Button>
          </PopoverTrigger>
        </TooltipTrigger>
        <TooltipContent sideOffset={4}>{props.label}</TooltipContent>
      </TooltipRoot>
      <PopoverContent
        align="start"
        aria-label={props.label}
        collisionPadding={{ right: 12 + askAiPanelWidth() }}
        className="p-1"
      >
        {props.renderContent(() => setIsOpen(false))}
      </PopoverContent>
    </Popover>
  )
}
