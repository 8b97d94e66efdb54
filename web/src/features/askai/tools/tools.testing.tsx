/*
 * Builds the fixtures with which tests run the note tools against a real editor: section blocks, a
 * tool context, stored documents and operations on a payload. openNote registers its editor under
 * SESSION and NOTE and puts a document with the same ids in the store as the selected tab. Edits
 * go through editNote and leave pending suggestions in the editor's state, which accept then
 * applies. The store is shared between tests, so opening a note resets it.
 */
import { act, cleanup, render } from '@testing-library/react'
import { Editor, type JSONContent } from '@tiptap/core'
import { EditorContent } from '@tiptap/react'
import { Markdown } from 'tiptap-markdown'
import { onTestFinished, vi } from 'vitest'
import { everyKindSections } from '@services/sample/every-kind-note.ts'
import { useAppStore, type SessionDocument } from '@/core/store'
import type { ClientToolContext } from '@/features/agent'
import { buildNoteEditorExtensions } from '@/features/editor'
import { serveCatalogue } from '@/features/editor/blocks/blocks.testing'
import { registerOpenEditor } from '@/features/note'
import { sectionToBlock, type SectionKind, type SectionPayload } from '@/features/note/sections'
import { acceptSuggestions, getPendingSuggestions } from '../suggestions'
import { editNote } from '.'
import { noteVersion, readAgentSections } from './model/agent-sections'

export const SESSION = 'session'
export const NOTE = 'note'

export const toolCall = (signal = new AbortController().signal): ClientToolContext => ({
  requestId: 1,
  signal,
  progress: () => {},
})

export const storedDocument = (document_id: string, fields: Partial<SessionDocument> = {}) =>
  ({ document_id, document_name: 'Visit', status: 'success', content: null, ...fields }) as SessionDocument

export const section = (key: string, kind: SectionKind, payload: SectionPayload): JSONContent =>
  sectionToBlock({ key, display_name: key, kind, payload, order: 0 })

export const narrative = (key: string, markdown: string) => section(key, 'NARRATIVE', { markdown })

/**
 * The key must be one of everyKindSections: the `!` only silences the type, so an unknown key
 * hands undefined to sectionToBlock.
 */
export const sample = (key: string) => sectionToBlock(everyKindSections.find((one) => one.key === key)!)

/** Opens a session whose selected tab is a real editor with these blocks. */
export function openNote(...blocks: JSONContent[]) {
  // Comes before the editor, so a request made while it starts up already meets the sample
  // transport.
  serveCatalogue()
  const editor = new Editor({
    extensions: [...buildNoteEditorExtensions(), Markdown],
    content: { type: 'doc', content: [...blocks, { type: 'paragraph' }] },
  })
  const save = vi.fn<() => Promise<boolean>>(async () => true)
  const handle = { documentId: NOTE, getEditor: () => editor, isEditable: () => editor.isEditable, save }
  const unregister = registerOpenEditor(SESSION, handle)
  // Goes before the two writes below, which it would otherwise erase. A second openNote in one
  // test therefore also drops the documents that the test had stored.
  useAppStore.setState(useAppStore.getInitialState())
  useAppStore.getState().setSessionV2Content(SESSION, { documents: [storedDocument(NOTE)] })
  useAppStore.getState().setSessionV2Ui(SESSION, { selected_tab: NOTE })
  onTestFinished(() => {
    // Unmounts what show has rendered while its editor still exists; destroy comes last.
    cleanup()
    unregister()
    editor.destroy()
  })

  const sections = () => readAgentSections(editor)
  const pending = () => getPendingSuggestions(editor.state)
  /** Calls edit_note with the note's current version. */
  function editInReply(messageId: string, ...ops: unknown[]) {
    // The version is computed at the time of the call, so an edit made here is based on the
    // sections as they stand. A test of a stale read has to call editNote itself.
    const input = { document_id: NOTE, base_version: noteVersion(sections()), ops }
    return editNote(SESSION, input, { ...toolCall(), messageId })
  }
  function find(type: string) {
    const found: { pos: number; attrs: Record<string, unknown> }[] = []
    editor.state.doc.descendants(({ type: { name }, attrs }, pos) => {
      if (name === type) found.push({ pos, attrs })
    })
    return found
  }

  return {
    editor,
    save,
    sections,
    pending,
    find,
    // Read from the editor's document on each call, so after an accept it holds the new content
    // and not the payload that built the section.
    payload: (index = 0) => sections()[index]!.payload,
    attrs: (type: string) => find(type).map(({ attrs }) => attrs),
    /** Mounts the node views, for a test that presses buttons. */
    show: () => act(async () => void render(<EditorContent editor={editor} />)),
    edit: (...ops: unknown[]) => editInReply('', ...ops),
    editInReply,
    /** Accepts the pending suggestions at these indexes together, or all of them. */
    accept: (...indexes: number[]) =>
      acceptSuggestions(
        editor,
        pending().flatMap(({ id }, index) => (!indexes.length || indexes.includes(index) ? id : [])),
      ),
    /** Types in front of the words. */
    typeBefore(words: string, text: string) {
      // The words must lie within one text node. If several nodes contain them the last one wins,
      // and without a match the position stays -1, which is no place in a document.
      let position = -1
      editor.state.doc.descendants((node, pos) => {
        if (node.text?.includes(words)) position = pos + node.text.indexOf(words)
      })
      editor.view.dispatch(editor.state.tr.insertText(text, position))
    },
  }
}

/** An operation on a path below the payload of a section. */
export const inPayload = (op: string, path: string, fields: object = {}, index = 0) => ({
  op,
  path: `/sections/${index}/payload/${path}`,
  ...fields,
})

export const replaceWords = (old: string, words: string, index = 0) =>
  inPayload('str_replace', 'markdown', { old, new: words }, index)
