// Line items, follow-up and admission are made of small text fields, which keys move between but never split or join.

import { Extension, type Editor } from '@tiptap/core'
import type { Node, ResolvedPos } from '@tiptap/pm/model'
import type { EditorState, Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { moveCaretToNodeEnd } from '../../editing/transactions'

type FieldLocator<Context> = ($pos: ResolvedPos) => Context | undefined

export const contextAtCaret = <Context>(
  { selection }: Pick<EditorState, 'selection'>,
  locate: FieldLocator<Context>,
) => (selection.empty ? locate(selection.$from) : undefined)

/** Also with text of the field selected, which may be typed over. */
export const contextOfSelection = <Context>(
  { selection: { $from, $to } }: Pick<EditorState, 'selection'>,
  locate: FieldLocator<Context>,
) => ($from.sameParent($to) ? locate($from) : undefined)

/** Also blurs the editor. What is typed then goes on where `placeCaret` puts the caret, near `pos`. */
export interface Leave {
  pos: number
  placeCaret: (tr: Transaction, pos: number) => void
}

type FieldAction<Context> = (tr: Transaction, context: Context) => Leave | boolean | void

export function runFieldAction<Context>(
  editor: Editor,
  context: Context,
  action: FieldAction<Context>,
): void {
  const { tr } = editor.state
  const outcome = action(tr, context)
  if (tr.docChanged || tr.selectionSet) editor.view.dispatch(tr.scrollIntoView())
  if (typeof outcome !== 'object') return
  leaveEditor(editor.view)
  awaitTyping(editor, outcome)
}

/** A key of a Hindi keyboard may type several letters, and input methods report "Process". */
const NAMED_KEY = /^( |(?!Process)\w{2,})$/

/** The next letter brings the caret back. Without the focus, it would be lost. */
function awaitTyping({ view }: Editor, { pos, placeCaret }: Leave): void {
  const blockAround = () => view.state.doc.resolve(Math.min(pos, view.state.doc.content.size)).parent.type
  const block = blockAround()
  const waiting = new AbortController()
  const { signal } = waiting
  const stop = () => waiting.abort()
  for (const type of ['focusin', 'pointerdown'])
    document.addEventListener(type, stop, { capture: true, signal })
  function onKeyDown(event: KeyboardEvent) {
    // Shortcuts come first, such as "/" for the patient search
    if (event.defaultPrevented || NAMED_KEY.test(event.key) || event.ctrlKey || event.metaKey) return
    stop()
    if (!view.dom.checkVisibility() || !view.editable || blockAround() !== block) return
    const { tr } = view.state
    placeCaret(tr, pos)
    view.dispatch(tr.scrollIntoView())
    // The letter goes where the focus is after this event
    view.focus()
  }
  document.addEventListener('keydown', onKeyDown, { signal })
}

/** Not the blur command, which waits a frame: a quick key would land in the field before. */
function leaveEditor(view: EditorView): void {
  const { dom } = view
  dom.blur()
  window.getSelection()?.removeAllRanges()
  // Tab starts from the element that last had the focus. This makes it go back into the editor, not to the
  // top of the window.
  const around = dom.parentElement
  if (!around) return
  around.tabIndex = -1
  around.focus({ preventScroll: true })
  around.blur()
  around.removeAttribute('tabindex')
  // Tab brings back the focus, but not the caret
  dom.addEventListener('focus', () => view.focus(), { once: true })
}

export function fieldKeymap<Context>(
  name: string,
  locate: FieldLocator<Context>,
  actions: Record<'enter' | 'tab' | 'shiftTab' | 'backspaceAtStart', FieldAction<Context>>,
) {
  const bindAtCaret =
    (action: FieldAction<Context>, applies: ($caret: ResolvedPos) => boolean) =>
    ({ editor }: { editor: Editor }) => {
      const context = contextAtCaret(editor.state, locate)
      if (!context || !applies(editor.state.selection.$from)) return false
      runFieldAction(editor, context, action)
      return true
    }
  const backspace = bindAtCaret(actions.backspaceAtStart, ($caret) => $caret.parentOffset === 0)
  const forwardDelete = bindAtCaret(
    () => {},
    ($caret) => $caret.parentOffset === $caret.parent.content.size,
  )
  // Also with text selected: the editor's own Enter would split the field in two, and Tab would leave the block
  const bind =
    (action: FieldAction<Context>) =>
    ({ editor }: { editor: Editor }) => {
      const context = contextOfSelection(editor.state, locate)
      if (context) runFieldAction(editor, context, action)
      return !!context
    }
  const enter = bind(actions.enter)
  // In a field that cannot hold a line break, the editor would split the whole block to place one
  function lineBreak({ editor }: { editor: Editor }) {
    const { selection, schema } = editor.state
    return !selection.$from.parent.type.contentMatch.matchType(schema.nodes.hardBreak!) && enter({ editor })
  }

  return Extension.create({
    name,
    priority: 1100,
    addKeyboardShortcuts: () => ({
      Enter: enter,
      'Shift-Enter': lineBreak,
      'Mod-Enter': lineBreak,
      Tab: bind(actions.tab),
      'Shift-Tab': bind(actions.shiftTab),
      Backspace: backspace,
      'Mod-Backspace': backspace,
      Delete: forwardDelete,
      'Mod-Delete': forwardDelete,
    }),
  })
}

/** The position of each child of the node at `pos`. */
export function childPositions(node: Node, pos: number): number[] {
  const positions: number[] = []
  node.forEach((_, offset) => positions.push(pos + 1 + offset))
  return positions
}

/** False when there is no such stop. */
export function moveToStop(tr: Transaction, stop: number | undefined): boolean {
  if (stop !== undefined) moveCaretToNodeEnd(tr, stop)
  return stop !== undefined
}

/** Puts the caret in an empty paragraph after the block's section, making one if there is none. */
export function exitBlockBelow(
  tr: Transaction,
  { listPos, listNode }: { listPos: number; listNode: Node },
): void {
  const $block = tr.doc.resolve(listPos)
  const after = $block.parent.type.name === 'sectionBlock' ? $block.after() : listPos + listNode.nodeSize
  const next = tr.doc.nodeAt(after)
  if (next?.type.name !== 'paragraph' || next.content.size)
    tr.insert(after, tr.doc.type.schema.node('paragraph'))
  moveCaretToNodeEnd(tr, after)
}
