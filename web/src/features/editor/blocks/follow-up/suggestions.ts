/*
 * Offers date options while the caret is in a follow-up's date text, and writes the chosen one
 * into the row. The plugin state is worked out anew on each transaction from the caret's field and
 * the previous state, and the list's key handling reads it through `followUpKey`. Accepting an
 * option goes through one transaction that sets the date, marks the request and moves the caret.
 * Typed text is first offered to `typeBesideDate`, and the start of a composition takes the same
 * path with an empty text.
 */
import { Extension, type Editor } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { flushSync } from 'react-dom'
import { followUpOptionsFor, isoFromTypedDate, type FollowUpOption } from '@/features/note/blocks'
import { moveCaretToNodeEnd } from '../../editing/transactions'
import { contextAtCaret, contextOfSelection } from '../shared/field-keymap'
import {
  focusHandlers,
  handleListKey,
  nextFieldState,
  outsideFields,
  withRequest,
  type FieldState,
} from '../shared/field-suggestions'
import {
  applyFollowUpDate,
  followUpDateAt,
  isoDateOf,
  moveByStop,
  setIsoDate,
  typeBesideDate,
} from './fields'

type FollowUpSuggestionState = FieldState<FollowUpOption>

export const followUpKey = new PluginKey<FollowUpSuggestionState>('followUpSuggestions')

/**
 * Returns false when the caret is outside a date, which leaves the document untouched. An option
 * without a `date` keeps the typed words and reads the date from them.
 */
export function acceptFollowUpOption(editor: Editor, option: FollowUpOption, advance: boolean): boolean {
  const context = contextAtCaret(editor.state, followUpDateAt)
  if (!context) return false
  const { rowPos, fieldPos, fieldNode } = context
  // Closing the history group first makes the choice an undo step apart from the typing before it.
  const tr = withRequest(closeHistory(editor.state.tr), followUpKey, { type: 'accept' })
  if ('date' in option) applyFollowUpDate(tr, rowPos, option.date, option.label)
  else setIsoDate(tr, rowPos, isoFromTypedDate(isoDateOf(tr.doc.nodeAt(rowPos)), fieldNode.textContent), '')
  // Without a next stop, or when not advancing, the caret goes to the end of the date text.
  if (!advance || !moveByStop(tr, context, 1)) moveCaretToNodeEnd(tr, fieldPos)
  editor.view.dispatch(tr.scrollIntoView())
  return true
}

/**
 * True tells ProseMirror that the text has been dealt with. A running composition is left alone,
 * since a change to the document under it could break it off.
 */
function handleTextInput(view: EditorView, text: string): boolean {
  const context = contextAtCaret(view.state, followUpDateAt)
  const { tr } = view.state
  if (view.composing || !context || !typeBesideDate(tr, context, text)) return false
  view.dispatch(tr)
  return true
}

/** An input method puts its text where the caret is when it begins. */
function moveBeforeComposition(view: EditorView): void {
  // The words beside the date are hidden while its list is open
  flushSync(() => handleTextInput(view, ''))
}

/**
 * Tiptap's default priority is 100, so 1200 lets the list see Enter and Tab ahead of extensions
 * with a lower one.
 */
export const followUpSuggestions = Extension.create({
  name: 'followUpSuggestions',
  priority: 1200,
  addProseMirrorPlugins() {
    const accept = (option: FollowUpOption, advance: boolean) =>
      acceptFollowUpOption(this.editor, option, advance)
    return [
      new Plugin<FollowUpSuggestionState>({
        key: followUpKey,
        state: {
          init: () => outsideFields,
          apply(tr, previous) {
            const context = contextOfSelection(tr, followUpDateAt)
            if (!context) return outsideFields
            // A filled date that was not typed into gets an empty list; a blank one gets options
            // at once.
            return nextFieldState(previous, tr, followUpKey, context, ({ typed, query }) =>
              typed || !query.trim() ? followUpOptionsFor(query, new Date()) : [],
            )
          },
        },
        props: {
          handleKeyDown: (view, event) => handleListKey(view, event, followUpKey, accept),
          handleTextInput: (view, _from, _to, text) => handleTextInput(view, text),
          handleDOMEvents: { ...focusHandlers(followUpKey), compositionstart: moveBeforeComposition },
        },
      }),
    ]
  },
})
