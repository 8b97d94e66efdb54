import { Extension, type Editor } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'

interface InsertAnchor {
  target: EventTarget | null
  selectionStale: boolean
}

declare module '@tiptap/core' {
  interface Storage {
    insertAnchor?: InsertAnchor
  }
}

/**
 * Remembers the last press. One inside a table cell doesn't move the selection, yet that is where the doctor
 * is working.
 */
export const insertAnchor = Extension.create<object, InsertAnchor>({
  name: 'insertAnchor',
  addStorage: () => ({ target: null, selectionStale: false }),

  onSelectionUpdate() {
    this.storage.selectionStale = false
  },

  addProseMirrorPlugins() {
    const remember = ({ target }: Event) => Object.assign(this.storage, { target, selectionStale: true })
    return [
      new Plugin({
        view: ({ dom }) => {
          dom.addEventListener('pointerdown', remember, true)
          return { destroy: () => dom.removeEventListener('pointerdown', remember, true) }
        },
      }),
    ]
  },
})

export function insertAnchorPosition(editor: Editor): number | null {
  const { target, selectionStale } = editor.storage.insertAnchor ?? {}
  if (!selectionStale || !(target instanceof Node) || !editor.view.dom.contains(target)) return null
  return editor.view.posAtDOM(target, 0)
}
