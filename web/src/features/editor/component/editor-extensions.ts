import { Extension, type Extensions } from '@tiptap/core'
import { Placeholder } from '@tiptap/extensions'
import { AllSelection, Plugin, Selection } from '@tiptap/pm/state'
import { Markdown } from 'tiptap-markdown'
import { slashCommand } from '../insert/slash-command'
import { markdownClipboard } from '../interchange/markdown-clipboard'
import type { ExecCommand } from './commands'
import { blankAfterLastWord } from './tab-in-text'

const KEYS_TO_START = ['ArrowLeft', 'ArrowUp', 'Home', 'PageUp']
const KEYS_TO_END = ['ArrowRight', 'ArrowDown', 'End', 'PageDown']

/**
 * A document without text, such as a note of tables, has nowhere to put the caret, so ProseMirror selects all of it
 * and the next key would replace the note. The plugin's state says whether the doctor asked for the select-all.
 */
const noAccidentalSelectAll = Extension.create({
  name: 'noAccidentalSelectAll',
  addProseMirrorPlugins() {
    const plugin: Plugin<boolean> = new Plugin({
      state: {
        init: (): boolean => false,
        apply: (tr, wasAsked: boolean) =>
          tr.selection instanceof AllSelection && (wasAsked || (tr.selectionSet && !tr.docChanged)),
      },
      appendTransaction: (_transactions, _old, state) => {
        if (!(state.selection instanceof AllSelection) || plugin.getState(state)) return null
        const end = Selection.findFrom(state.doc.resolve(state.doc.content.size), -1, true)
        return end && state.tr.setSelection(end)
      },
      props: {
        // Chromium leaves everything selected, since the note begins with a title that isn't its text
        handleKeyDown(view, { key, shiftKey }) {
          const { doc, selection, tr } = view.state
          const toStart = KEYS_TO_START.includes(key)
          const isMove = !shiftKey && (toStart || KEYS_TO_END.includes(key))
          if (!isMove || !(selection instanceof AllSelection)) return false
          const edge = doc.resolve(toStart ? 0 : doc.content.size)
          const caret = Selection.findFrom(edge, toStart ? 1 : -1, true)
          if (caret) view.dispatch(tr.setSelection(caret).scrollIntoView())
          return !!caret
        },
      },
    })
    return [plugin]
  },
})

/** What the editor component adds to its host's extensions. */
export function componentExtensions(placeholder: string, exec: ExecCommand): Extensions {
  return [
    Placeholder.configure({ placeholder }),
    Markdown.configure({ html: true }),
    markdownClipboard,
    slashCommand.configure({ exec }),
    noAccidentalSelectAll,
    blankAfterLastWord,
  ]
}
