import { Extension, type Editor } from '@tiptap/core'
import { redoDepth } from '@tiptap/pm/history'
import { Plugin, PluginKey, type EditorState, type Transaction } from '@tiptap/pm/state'
import { DecorationSet, type Decoration } from '@tiptap/pm/view'
import { followPointer, isPointerBusy, stateBeforePress } from './settled-pointer'

export function decorationExtension(
  name: string,
  decorate: (state: EditorState, editable: boolean) => Decoration[],
) {
  return Extension.create({
    name,
    addProseMirrorPlugins() {
      const decorations = (state: EditorState) =>
        DecorationSet.create(state.doc, decorate(state, this.editor.options.editable))
      return [new Plugin({ key: new PluginKey(name), props: { decorations } })]
    },
  })
}

/**
 * Runs `fix` after the transactions that `after` accepts. No transaction is appended if `fix` changes
 * nothing.
 *
 * What it changes belongs to the undo step of the edit that it follows. An undo brings back both, so it needs no fix,
 * and one would make the rest of the history unusable.
 */
export function fixUpExtension(
  name: string,
  after: (tr: Transaction) => boolean,
  fix: (tr: Transaction, before: EditorState, editor: Editor) => void,
) {
  return Extension.create({
    name,
    addProseMirrorPlugins() {
      return [
        new Plugin({
          key: new PluginKey(name),
          appendTransaction: (transactions, before, state) => {
            if (redoDepth(state) || !transactions.some(after)) return null
            if (isPointerBusy(this.editor.view) && !transactions.some(changedDocument)) return null
            const { tr } = state
            fix(tr, stateBeforePress(transactions[0]!) ?? before, this.editor)
            return tr.docChanged ? tr.setStoredMarks(state.storedMarks) : null
          },
          props: { handleDOMEvents: { mousedown: followPointer } },
        }),
      ]
    },
  })
}

export const changedDocument = (tr: Transaction) => tr.docChanged

export const changedDocumentOrSelection = (tr: Transaction) =>
  tr.docChanged || tr.selectionSet || !!stateBeforePress(tr)
