/*
 * Mounts the note editor for tests and imitates a user who clicks into it, types and leaves.
 * `openEditor` comes first and returns the editor that the other helpers take. They wrap their
 * actions in `act`, so React has applied the resulting updates when they resolve.
 */
import { act, cleanup, waitFor } from '@testing-library/react'
import type { Editor, JSONContent } from '@tiptap/core'
import { createRef } from 'react'
import { onTestFinished, vi } from 'vitest'
import { renderPage } from '@/core/stand-ins.testing'
import { buildNoteEditorExtensions, TiptapWysiwygEditor, type NoteEditorHandle } from '.'
import { serveCatalogue } from './blocks/blocks.testing'
import type { TiptapWysiwygEditorProps } from './component/tiptap-wysiwyg-editor'

/** The editor component with the note's extensions, holding these top-level blocks. */
export async function openEditor(content: JSONContent[], props: Partial<TiptapWysiwygEditorProps> = {}) {
  serveCatalogue()
  onTestFinished(cleanup)
  const ref = createRef<NoteEditorHandle>()
  // `props` is spread after these mocks, so a handler passed there replaces the mock of that name.
  const reports = { onChange: vi.fn(), onBlur: vi.fn() }
  const extensions = buildNoteEditorExtensions()
  const page = renderPage(
    <TiptapWysiwygEditor
      ref={ref}
      initialJSON={{ type: 'doc', content }}
      customExtensions={extensions}
      {...reports}
      {...props}
    />,
  )
  // The rejection makes `waitFor` try again until the handle has an editor.
  const editor = await waitFor(() => ref.current!.getEditor() ?? Promise.reject(new Error('No editor yet')))
  await act(async () => {})
  return { ...page, ...reports, editor, instance: ref.current!.getInstance()! }
}

export const clickInto = (editor: Editor) =>
  act(async () => {
    // `focus()` alone sends no pointer event, and `insertAnchor` listens for one.
    editor.view.dom.dispatchEvent(new Event('pointerdown', { bubbles: true }))
    editor.view.focus()
  })

export async function typeAtEnd(editor: Editor, text: string): Promise<void> {
  await clickInto(editor)
  // One before the document's end is still inside the last block: for a lone paragraph "ab" the
  // size is 4, and position 3 is right after the "b".
  await act(async () =>
    editor.view.dispatch(editor.state.tr.insertText(text, editor.state.doc.content.size - 1)),
  )
}

export const leave = (editor: Editor) => act(async () => editor.view.dom.blur())
