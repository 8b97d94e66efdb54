/*
 * Shows the date row of a follow-up block: the editable date text, a button for the calendar, and
 * a list of date options taken from the plugin state under followUpKey. The list is hidden while
 * the calendar is open, so the two popups never compete. A picked day, Escape, tabbing out and a
 * second click on the button all end in leaveCalendar, which returns the caret and focus to the
 * note. A press elsewhere merely closes the calendar, so focus stays where the user put it.
 */
import { NodeViewContent, NodeViewWrapper, type ReactNodeViewProps } from '@tiptap/react'
import { CalendarDays } from 'lucide-react'
import { useRef, useState, type ComponentProps, type KeyboardEvent } from 'react'
import { Button, DatePickerCalendar } from '@/core/ui'
import { formatShortDate, parseIsoDate } from '@/features/note/blocks'
import { FOLLOW_UP_DATE_LABEL } from '@/features/note/sections'
import { moveCaretToNodeEnd } from '../../editing/transactions'
import { useEditorEditable } from '../../node-views/use-editor-value'
import { AnchoredDropdown, BACK_HINTS, KeyHintBar, useOutsidePress } from '../../popups'
import { FieldOptionList, typedItem, useFieldState } from '../shared/field-option-list'
import { withRequest } from '../shared/field-suggestions'
import { keepFocus } from '../shared/form-block'
import { changeNode } from '../shared/view-node'
import { applyFollowUpDate, isoDateOf } from './fields'
import { acceptFollowUpOption, followUpKey } from './suggestions'

export function FollowUpDateRowView({ node, editor, getPos }: ReactNodeViewProps) {
  const editable = useEditorEditable(editor)
  // Read under followUpKey, the same key that leaveCalendar addresses its request to, so the view
  // and the transaction talk to one plugin.
  const state = useFieldState({ editor, getPos }, followUpKey)
  const rowRef = useRef<HTMLDivElement>(null)
  const valueRef = useRef<HTMLDivElement>(null)
  const calendarRef = useRef<HTMLDivElement>(null)
  // Held by the view and not the document, so opening the calendar adds no step to the undo
  // history.
  const [calendarOpen, setCalendarOpen] = useState(false)
  // The calendar is rendered outside the row's element, so it needs its own ref, or a press on a
  // day would close it first. The row counts as inside too: otherwise pressing the button would
  // close the calendar and the click that follows would open it again.
  useOutsidePress(calendarOpen, [rowRef, calendarRef], () => setCalendarOpen(false))
  // Undefined for a row without a readable date, in which case the calendar opens with no day
  // selected.
  const date = parseIsoDate(isoDateOf(node))

  function leaveCalendar(picked?: Date) {
    changeNode({ editor, getPos }, (tr, { pos }) => {
      // The empty interval removes one such as "1 week", which led to the old date, but keeps a
      // remark beside it. The accept request travels on the same transaction as the date, so the
      // plugin sees both at once.
      if (picked) applyFollowUpDate(withRequest(tr, followUpKey, { type: 'accept' }), pos, picked, '')
      // The row's first child, its date text, starts at pos + 1. The edits above lie behind that
      // point, so the position still holds after them, and without a picked day only the caret
      // moves.
      moveCaretToNodeEnd(tr, pos + 1)
    })
    setCalendarOpen(false)
    // The calendar took the focus when it opened, so without this the restored caret would receive
    // no typing.
    editor.view.focus()
  }

  return (
    <NodeViewWrapper
      ref={rowRef}
      className="follow-up-row follow-up-date-row"
      data-date-active={state ? '' : undefined}
      data-calendar-open={calendarOpen ? '' : undefined}
    >
      <div contentEditable={false} className="follow-up-label">
        {FOLLOW_UP_DATE_LABEL}
      </div>
      <div ref={valueRef} className="flex items-start gap-2">
        <NodeViewContent className="follow-up-value" />
        {editable && (
          <div contentEditable={false} className="follow-up-actions">
            <Button
              variant="quiet"
              size="icon-sm"
              title="Pick a date"
              aria-expanded={calendarOpen}
              className="size-5.5"
              onMouseDown={keepFocus}
              onClick={() => (calendarOpen ? leaveCalendar() : setCalendarOpen(true))}
            >
              <CalendarDays className="size-3.5" />
            </Button>
          </div>
        )}
      </div>
      {!!state?.options.length && !calendarOpen && (
        <FieldOptionList
          editor={editor}
          pluginKey={followUpKey}
          state={state}
          width={260}
          items={state.options.map((option) =>
            'date' in option
              ? { key: option.label, label: option.label, body: formatShortDate(option.date) }
              : typedItem(option.text),
          )}
          onSelect={(index) => acceptFollowUpOption(editor, state.options[index]!, false)}
        />
      )}
      <FollowUpCalendarPopover
        ref={calendarRef}
        anchorRef={valueRef}
        open={calendarOpen && editable}
        date={date}
        onLeave={leaveCalendar}
        onDismiss={() => setCalendarOpen(false)}
      />
    </NodeViewWrapper>
  )
}

interface CalendarProps extends Omit<ComponentProps<typeof AnchoredDropdown>, 'children'> {
  date: Date | undefined
  /** Receives the picked day, or undefined after Escape or Tab. */
  onLeave: (picked?: Date) => void
}

/** The calendar is rendered at the end of the page, so Tab past its controls would land far from the note. */
function tabsOut({ key, shiftKey, target, currentTarget }: KeyboardEvent): boolean {
  if (key !== 'Tab') return false
  // Backwards, only the popover's first button is an edge. Forwards, the edge is whatever lies
  // inside a table cell, that is, a day. Tab on a month button matches neither and moves on as
  // usual.
  return shiftKey ? target === currentTarget.querySelector('button') : (target as Element).matches('td *')
}

function FollowUpCalendarPopover({ date, onLeave, ...dropdown }: CalendarProps) {
  return (
    <AnchoredDropdown {...dropdown} fitContent>
      <div
        role="presentation"
        onKeyDown={(event) => {
          // Other keys, such as the arrows between days, go on to the calendar untouched.
          if (event.key !== 'Escape' && !tabsOut(event)) return
          // Keeps the browser from moving the focus on after onLeave has put it back in the
          // editor.
          event.preventDefault()
          // React passes events from a popup on to its parent components, even when it is rendered
          // elsewhere in the page.
          event.stopPropagation()
          onLeave()
        }}
      >
        <DatePickerCalendar
          mode="single"
          required
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- the doctor has just opened it
          autoFocus
          className="mx-auto p-2"
          selected={date}
          defaultMonth={date}
          onSelect={(day: Date) => onLeave(day)}
        />
        <div className="border-t">
          <KeyHintBar hints={BACK_HINTS} />
        </div>
      </div>
    </AnchoredDropdown>
  )
}
