import type { Editor, Extensions, JSONContent } from '@tiptap/core'
import { useEditor, type UseEditorOptions } from '@tiptap/react'
import { useState } from 'react'
import { storedMarkdownToJson } from '../interchange/to-editor-json'
import { readableDocument } from '../schema/readable-document'
import { buildDefaultEditorExtensions } from '../schema/standard-extensions'
import type { ExecCommand } from './commands'
import { componentExtensions } from './editor-extensions'
import { scrollOnlyPastEdge } from './press-scroll'

export interface EditorSetup {
  /** Wins over `initialValue`. To show other content, give the component a new key. */
  initialJSON?: JSONContent
  /** Markdown. */
  initialValue?: string
  customExtensions?: Extensions
  placeholder?: string
  editable?: boolean
}

const unreadableEditors = new WeakSet<Editor>()

/** Creates the editor once, from the first render's setup. No editor is created for unreadable content. */
export function useCreatedEditor(
  setup: EditorSetup,
  exec: ExecCommand,
): { editor: Editor | null; isUnreadable: boolean } {
  const [options] = useState(() => editorOptions(setup, exec))
  // With a dependency list, Tiptap does not apply the options again at each render
  const editor = useEditor(options, [options])
  const isUnreadable = editor !== null && unreadableEditors.has(editor)
  return { editor: isUnreadable ? null : editor, isUnreadable }
}

function editorOptions(
  setup: EditorSetup,
  exec: ExecCommand,
): UseEditorOptions & { immediatelyRender: false } {
  const { initialJSON, initialValue = '', customExtensions, placeholder = '', editable = true } = setup
  return {
    immediatelyRender: false,
    editable,
    extensions: [
      ...(customExtensions ?? buildDefaultEditorExtensions()),
      ...componentExtensions(placeholder, exec),
    ],
    editorProps: {
      ...scrollOnlyPastEdge(),
      attributes: { class: 'scribe-editor', role: 'textbox', 'aria-label': 'Note', 'aria-multiline': 'true' },
      // Keeps the caret clear of the sticky toolbar and of the controls that float over the bottom of the
      // note
      scrollThreshold: { top: 56, bottom: 72, left: 0, right: 0 },
      scrollMargin: { top: 64, bottom: 80, left: 5, right: 5 },
    },
    onBeforeCreate: ({ editor }) => {
      const readable = initialJSON && readableDocument(initialJSON, editor.schema)
      if (initialJSON && !readable && !initialValue.trim()) unreadableEditors.add(editor)
      editor.options.content = readable ?? storedMarkdownToJson(initialValue)
    },
  }
}

/** Lets the plugins tidy a freshly loaded document, as after a click, so that the first one does not look like an edit. */
export function settleDocument({ state, view }: Editor): void {
  view.dispatch(state.tr.setMeta('stateBeforePress', state).setMeta('addToHistory', false))
}
