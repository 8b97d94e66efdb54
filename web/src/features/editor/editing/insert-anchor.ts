import { Extension, type Editor } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'

interface InsertAnchor {
  target: EventTarget | null
  selectionStale: boolean
  /** The table cell or other control that had the focus last, or the editor itself. */
  focused: EventTarget | null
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
  addStorage: () => ({ target: null, selectionStale: false, focused: null }),

  onSelectionUpdate() {
    this.storage.selectionStale = false
  },

  addProseMirrorPlugins() {
    const remember = ({ target }: Event) => Object.assign(this.storage, { target, selectionStale: true })
    return [
      new Plugin({
        view: ({ dom }) => {
          const listening = new AbortController()
          const options = { capture: true, signal: listening.signal }
          dom.addEventListener('pointerdown', remember, options)
          dom.addEventListener('focusin', ({ target }) => void (this.storage.focused = target), options)
          return { destroy: () => listening.abort() }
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

/** From a menu that closes. The editor alone would take the focus to its earlier caret, perhaps out of sight. */
export function returnFocus(editor: Editor): void {
  const { dom } = editor.view
  const focused = editor.storage.insertAnchor?.focused
  if (focused instanceof HTMLElement && focused !== dom && dom.contains(focused)) {
    const field = focused instanceof HTMLTextAreaElement ? focused : undefined
    const [from = 0, to = 0] = [field?.selectionStart, field?.selectionEnd]
    focused.focus({ preventScroll: true })
    // A cell with options selects its text when it gets the focus, and typing on would replace it
    field?.setSelectionRange(from, to)
  } else editor.commands.focus(null, { scrollIntoView: false })
}
