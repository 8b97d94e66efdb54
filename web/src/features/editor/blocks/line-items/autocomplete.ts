/*
 * Completes the fields of line items while they are typed. The plugin state holds the options for
 * the field at the caret, along with the text and code it had on entry. Arrow keys and a first
 * Escape after typing send requests that change only this state, whereas accepting, or a further
 * Escape, edits the document. Sub-labels are loaded after a coded option is accepted, and also on
 * view updates when a stored entry lacks them.
 */
import { Extension, type Editor } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import { Plugin, PluginKey, type EditorState, type Transaction } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import {
  emptyLineItemCoding,
  isCodifiedCategory,
  lineItemCategoryKeys,
  normaliseLineItemCoding,
  type LineItemCoding,
} from '@/features/note/blocks'
import { moveCaretToNodeEnd, replaceNodeText } from '../../editing/transactions'
import { contextAtCaret, contextOfSelection, runFieldAction } from '../shared/field-keymap'
import {
  catalogueSearchView,
  focusHandlers,
  isPlainKey,
  isSameField,
  nextFieldState,
  outsideFields,
  searchOnClick,
  sendRequest,
  withRequest,
  type FieldState,
} from '../shared/field-suggestions'
import { arrowStep, wrapAround } from '../shared/list-keys'
import { afterPress } from '../shared/settled-pointer'
import {
  advanceAfterAccept,
  focusBelow,
  focusSubLabelSlot,
  lineItemFieldAt,
  removeEntry,
  removeSubLabel,
  setEntryCoding,
  keepUnlabeledText,
  type LineItemFieldContext,
} from './fields'
import { suggestMedicationsForDiagnoses } from './medication-suggestions'
import {
  ghostSuffix,
  isNextEntry,
  optionsOfField,
  preselectedOption,
  splitMultiValue,
  type LineItemOption,
} from './options'
import { loadSubLabelsInto } from './sub-label-loading'

export interface LineItemFieldState extends FieldState<LineItemOption> {
  /** The text that a second Escape restores. */
  textOnEntry: string
  /**
   * Goes with `textOnEntry`: restoring the text alone would leave the code of an option picked
   * since.
   */
  codingOnEntry: LineItemCoding
}

export const lineItemKey = new PluginKey<LineItemFieldState>('lineItemField')

const initialState: LineItemFieldState = {
  ...outsideFields,
  textOnEntry: '',
  codingOnEntry: emptyLineItemCoding,
}

const caretContext = (state: Pick<EditorState, 'selection'>) => contextAtCaret(state, lineItemFieldAt)

function nextState(tr: Transaction, previous: LineItemFieldState): LineItemFieldState {
  const context = contextOfSelection(tr, lineItemFieldAt)
  if (!context) return initialState
  // Options need typing or a forced request, so moving the caret into a field does not open a list
  // by itself.
  const state = nextFieldState(
    previous,
    tr,
    lineItemKey,
    context,
    ({ typed, forced, results }) => (typed || forced ? optionsOfField(context, results) : []),
    (options) => preselectedOption(context, options),
  )
  // The entry values last as long as the caret stays in the field. Enter at "Met" and type on to
  // "Metformin", and `textOnEntry` is still "Met". Another field starts afresh from its own text
  // and code.
  return isSameField(previous, tr, context.fieldPos)
    ? { ...state, textOnEntry: previous.textOnEntry, codingOnEntry: previous.codingOnEntry }
    : { ...state, textOnEntry: state.query, codingOnEntry: normaliseLineItemCoding(context.itemNode.attrs) }
}

export function acceptLineItemOption(editor: Editor, option: LineItemOption, advance: boolean): boolean {
  const context = caretContext(editor.state)
  if (!context) return false
  const { field, fieldPos, itemPos, category } = context
  const match = 'label' in option ? option : undefined
  // Decided on the document as it is before the transaction changes anything. A label that matches
  // an option is never taken for a new entry.
  const isNext = field === 'key' && !match && isNextEntry(context)
  const tr = withRequest(closeHistory(editor.state.tr), lineItemKey, { type: 'accept' })
  // Only the part after `head` is replaced: with the head "A, " and the label "Beta", the field
  // reads "A, Beta".
  if (match) replaceNodeText(tr, fieldPos, splitMultiValue(context).head + match.label)
  // A name as typed still has its code only if it hasn't changed
  if (field === 'name' && match) {
    // Starting from the empty coding clears what the option does not bring, so a match without an
    // id leaves the entry uncoded instead of keeping the former name's code.
    const coding = match.id ? { codeId: match.id, codedName: match.label, code: match.code ?? null } : {}
    setEntryCoding(tr, itemPos, { ...emptyLineItemCoding, ...coding })
  }
  if (isNext) focusSubLabelSlot(tr, keepUnlabeledText(tr, context))
  else if (advance) advanceAfterAccept(tr, context)
  else moveCaretToNodeEnd(tr, fieldPos)
  editor.view.dispatch(tr.scrollIntoView())

  // Follows the dispatch, because both calls take the editor and should find the accepted name in
  // it. Neither is awaited, so the key press returns at once.
  if (match?.id) {
    void loadSubLabelsInto(editor, category, match.id)
    if (category.key === lineItemCategoryKeys.diagnosis) void suggestMedicationsForDiagnoses(editor)
  }
  return true
}

/**
 * The second Escape reverts what was typed in the field; the first only closes the list. A new entry or sub-label is
 * removed too, unless it holds other text.
 */
function cancelField(
  tr: Transaction,
  context: LineItemFieldContext,
  { textOnEntry, codingOnEntry }: LineItemFieldState,
) {
  const { field, fieldPos, fieldNode, itemPos, itemNode, attrNode } = context
  const holder = field === 'name' ? itemNode : attrNode
  // Removal needs a field that was empty on entry and siblings that hold nothing but whitespace.
  // For a new sub-label the siblings are those within its own attribute: typed "Dose" with no
  // value goes altogether, but beside the value "5 mg" only the label is emptied.
  if (!textOnEntry && holder.children.every((child) => child === fieldNode || !child.textContent.trim())) {
    if (field === 'name') removeEntry(tr, context)
    else removeSubLabel(tr, context)
    // The field is gone, so placing the caret is left to the caller through this object. In the
    // other case the caret is set here and nothing is returned.
    return { pos: itemPos, placeCaret: focusBelow }
  }
  // Skipped when nothing differs, so that cancelling an untouched field leaves the document
  // unchanged.
  if (fieldNode.textContent !== textOnEntry) replaceNodeText(tr, fieldPos, textOnEntry)
  if (field === 'name' && itemNode.attrs.codedName !== codingOnEntry.codedName)
    setEntryCoding(tr, itemPos, codingOnEntry)
  moveCaretToNodeEnd(withRequest(tr, lineItemKey, { type: 'cancel' }), fieldPos)
  return undefined
}

function ghostOf(state: EditorState): string {
  const { options, index } = lineItemKey.getState(state)!
  const context = options.length ? caretContext(state) : undefined
  // In the middle of the text the suffix would be drawn between letters it does not continue, so
  // the caret has to be at the end of the field.
  const atEnd = context && state.selection.$from.parentOffset === context.fieldNode.content.size
  return atEnd ? ghostSuffix(context, options[index]) : ''
}

function ghostDecorations(state: EditorState): DecorationSet | null {
  const text = ghostOf(state)
  if (!text) return null
  const draw = () => {
    const ghost = Object.assign(document.createElement('span'), {
      className: 'line-item-ghost',
      textContent: text,
    })
    ghost.dataset.noPrint = ''
    return ghost
  }
  // A positive side draws the ghost after the caret. The key contains the text, so ProseMirror can
  // reuse the element while the suffix is the same and redraws it when it changes.
  return DecorationSet.create(state.doc, [
    Decoration.widget(state.selection.from, draw, { side: 1, key: `ghost:${text}` }),
  ])
}

/**
 * The first Escape only sends a cancel if the text has changed since entry; with nothing typed it
 * goes straight to `cancelField`. Without options all other keys pass through to the editor. Enter
 * accepts the current option and advances, while Tab accepts only if a ghost is visible and stays
 * in the field.
 */
function handleKey(editor: Editor, event: KeyboardEvent): boolean {
  const context = caretContext(editor.state)
  if (!context || !isPlainKey(event)) return false
  const state = lineItemKey.getState(editor.state)!
  const { options, index } = state
  const step = arrowStep(event.key)
  if (event.key === 'Escape' && !state.cancelled && state.query !== state.textOnEntry)
    sendRequest(editor.view, lineItemKey, { type: 'cancel' })
  else if (event.key === 'Escape') runFieldAction(editor, context, (tr) => cancelField(tr, context, state))
  else if (!options.length) return false
  else if (step)
    sendRequest(editor.view, lineItemKey, { type: 'index', index: wrapAround(index + step, options.length) })
  else if (event.key === 'Enter') acceptLineItemOption(editor, options[index]!, true)
  else if (event.key === 'Tab' && ghostOf(editor.state)) acceptLineItemOption(editor, options[index]!, false)
  else return false
  return true
}

const handleClick = searchOnClick(lineItemKey, ($pos) => {
  const context = lineItemFieldAt($pos)
  // Clicking asks for a search just where a code could still be found: a filled name without one,
  // in a codified category that has a search.
  if (context?.field !== 'name' || !context.fieldNode.content.size) return false
  return (
    !context.itemNode.attrs.codeId && isCodifiedCategory(context.category.key) && !!context.category.search
  )
})

/** A label without a value becomes an entry also when the focus leaves the text, and the caret stays behind. */
function keepNextEntry({ state, view }: Editor): void {
  const context = caretContext(state)
  // When the whole window loses focus, as on switching to another one, the text is left as it is.
  // Names are excluded because they are already entries.
  if (!document.hasFocus() || !context || context.field === 'name' || !isNextEntry(context)) return
  const { tr } = state
  // One past the returned position is the entry's first child, its name, where the caret stays.
  moveCaretToNodeEnd(tr, keepUnlabeledText(tr, context) + 1)
  view.dispatch(tr)
}

function searchAt(state: EditorState) {
  // Without a search function, as for sub-labels and free categories, there is nothing to look up.
  const context = caretContext(state)
  return context?.field === 'name' && !context.category.free ? context.category.search : undefined
}

/** A stored entry has a code but not yet its sub-labels. */
function loadMissingSubLabels(editor: Editor): void {
  const context = caretContext(editor.state)
  // In a name no sub-label is being filled yet, and a document that can't be edited must not be
  // changed by loading.
  if (!context || context.field === 'name' || !editor.isEditable) return
  const { codeId, subLabelOptions } = normaliseLineItemCoding(context.itemNode.attrs)
  if (!subLabelOptions.length) void loadSubLabelsInto(editor, context.category, codeId)
}

export const lineItemFields = Extension.create({
  name: 'lineItemFields',
  priority: 1200,
  addProseMirrorPlugins() {
    const { editor } = this
    return [
      new Plugin<LineItemFieldState>({
        key: lineItemKey,
        state: { init: () => initialState, apply: nextState },
        props: {
          decorations: ghostDecorations,
          handleKeyDown: (_, event) => handleKey(editor, event),
          handleClick,
          handleDOMEvents: {
            blur(view, { relatedTarget }) {
              // The new line would move the field from under the pointer before a double click is over
              if (view.dom.contains(relatedTarget as Element | null))
                afterPress(view, () => view.hasFocus() || keepNextEntry(editor))
              else keepNextEntry(editor)
              // This handler takes the place of the shared one for blur, which therefore has to be
              // called by hand.
              focusHandlers(lineItemKey).blur(view)
            },
          },
        },
        view(view) {
          // A plugin has a single view, so the search and the loading of sub-labels share its
          // updates.
          const lineItemSearchView = catalogueSearchView(view, lineItemKey, searchAt)
          return {
            update(_, before) {
              lineItemSearchView.update(view, before)
              loadMissingSubLabels(editor)
            },
            destroy: lineItemSearchView.destroy,
          }
        },
      }),
    ]
  },
})
