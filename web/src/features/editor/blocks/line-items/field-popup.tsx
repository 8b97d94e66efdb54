/*
 * Draws what floats beside the line-item field that holds the caret: a list of options if the
 * plugin state has some, otherwise a small bar of key hints. That state picks between the two,
 * while the field context read from the editor state picks the wording of the hints. A chosen
 * option goes back to the editor through acceptLineItemOption. The hint bar is placed by hand
 * against the field's DOM element and follows scrolling and resizing.
 */
import type { Editor } from '@tiptap/core'
import { useLayoutEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { COMPLETE_HINTS, KeyHintBar, NO_RESULTS_TEXT, visibleBoundsOf, type KeyHint } from '../../popups'
import { contextAtCaret } from '../shared/field-keymap'
import { FieldOptionList, nodeElementRef, typedItem, useFieldState } from '../shared/field-option-list'
import type { NodePlace } from '../shared/view-node'
import { acceptLineItemOption, lineItemKey } from './autocomplete'
import { isLastSubLabel, lineItemFieldAt, type LineItemFieldContext } from './fields'
import { isNextEntry, isUnlabeledDetail } from './options'

/** The option list, or else the key hints, of the field being edited in this category. */
export function LineItemFieldPopup(place: NodePlace) {
  const { editor } = place
  const state = useFieldState(place, lineItemKey)
  const context = state && contextAtCaret(editor.state, lineItemFieldAt)
  if (!state || !context) return null
  // Without options the hints take over, but a free category or a cancelled popup shows nothing at
  // all.
  if (!state.options.length)
    return context.category.free || state.cancelled ? null : (
      <LineItemHintBubble editor={editor} context={context} />
    )
  const option = state.options[state.index]!
  return (
    <FieldOptionList
      editor={editor}
      pluginKey={lineItemKey}
      state={state}
      fitContent
      hints={'text' in option && becomesEntry(context) ? KEY_HINTS : COMPLETE_HINTS}
      emptyText={state.results && NO_RESULTS_TEXT}
      items={state.options.map((option) =>
        'text' in option
          ? typedItem(option.text)
          : { key: `${option.id ?? ''}:${option.label}`, label: option.label },
      )}
      onSelect={(index) => acceptLineItemOption(editor, state.options[index]!, true)}
    />
  )
}

/**
 * isNextEntry alone is not enough: Enter passes such a text to keepUnlabeledText, which may file
 * it as a detail, so details are ruled out before "new entry" is promised.
 */
const becomesEntry = (context: LineItemFieldContext) =>
  context.field === 'key' && isNextEntry(context) && !isUnlabeledDetail(context)

/** For text that is no known label. */
const KEY_HINTS: readonly KeyHint[] = [
  { key: 'Enter', action: 'new entry' },
  { key: 'Tab', action: 'value' },
  { key: 'Esc', action: 'close' },
]

function hintsFor(context: LineItemFieldContext): readonly KeyHint[] {
  if (becomesEntry(context)) return KEY_HINTS
  // In the last sub-label Enter on a value opens another one. In an earlier one the empty string
  // is falsy, so only the cancel hint remains, as it does for a field with nothing but spaces.
  const enter = { name: 'add details', key: 'value', value: isLastSubLabel(context) ? 'next attribute' : '' }[
    context.field
  ]
  const cancel = { key: 'Esc', action: 'cancel' }
  return enter && context.fieldNode.textContent.trim() ? [{ key: 'Enter', action: enter }, cancel] : [cancel]
}

function LineItemHintBubble({ editor, context }: { editor: Editor; context: LineItemFieldContext }) {
  const bubbleRef = useRef<HTMLDivElement>(null)
  // There is no dependency array, so this runs after each render and the bubble follows the caret
  // to another field before the browser paints. The cleanup drops the previous listeners first.
  useLayoutEffect(() => {
    function place() {
      const field = nodeElementRef(editor, context.fieldPos).current
      if (!field || !bubbleRef.current) return
      const { left, bottom } = field.getBoundingClientRect()
      const visible = visibleBoundsOf(field)
      // Hides the bubble once the field's bottom edge is scrolled out of view: with visible bounds
      // of 100 to 500, a bottom of 520 hides it. The empty string shows it again.
      const visibility = bottom < visible.top || bottom > visible.bottom ? 'hidden' : ''
      Object.assign(bubbleRef.current.style, { left: `${left}px`, top: `${bottom + 6}px`, visibility })
    }
    place()
    // A new entry's view is rendered after this one, and moves its fields
    const frame = requestAnimationFrame(place)
    // Scroll events do not bubble, so only capturing lets the window notice a scrolling container
    // inside the page. Removing the listener needs the same flag.
    window.addEventListener('scroll', place, true)
    window.addEventListener('resize', place)
    return () => {
      cancelAnimationFrame(frame)
      window.removeEventListener('scroll', place, true)
      window.removeEventListener('resize', place)
    }
  })
  // Rendered into the body so that no scrolling ancestor clips it. Clicks pass through it to the
  // text below.
  return createPortal(
    <div
      ref={bubbleRef}
      aria-hidden
      data-no-print
      className="pointer-events-none fixed z-40 rounded-md border bg-raised shadow-card"
    >
      <KeyHintBar hints={hintsFor(context)} />
    </div>,
    document.body,
  )
}
