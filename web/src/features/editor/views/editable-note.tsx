/*
 * Mounts the note editor and ties it to one saver for as long as the component lives. The editor
 * reports changes and blur to the saver, which decides whether to write, and the parent, the
 * editor registration and the retry button all save through that same saver. Once the editor has
 * started up, text typed before it was ready is inserted, and a notice stays on screen while the
 * note's last save has failed.
 */
import type { Editor, JSONContent } from '@tiptap/core'
import {
  useCallback,
  useEffect,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
  type Ref,
} from 'react'
import { takeTypedAhead } from '@/core/input'
import { ButtonWrapper, Notice, useLatest } from '@/core/ui'
import { keepSuggestions } from '@/features/askai/suggestions'
import { hasFailedSave, saveOutcomeChanged } from '@/features/note/documents'
import { textBlock } from '@/features/note/sections'
import type { NoteEditorHandle } from '../component/editor-handle'
import { TiptapWysiwygEditor } from '../component/tiptap-wysiwyg-editor'
import { userEdit } from '../editing/transactions'
import { buildNoteEditorExtensions } from '../schema/note-extensions'
import { NoteSaver, SAVE_FAILED } from './note-saver'
import { useDocumentSave, type NoteIds } from './use-document-save'
import { useNoteEditorRegistration } from './use-note-editor-registration'

/** The state of a note while an editor shows it. */
export interface OpenNote {
  getMarkdown(): string | undefined
  getJson(): JSONContent | undefined
  save(): Promise<boolean>
}

interface EditableNoteProps extends NoteIds {
  documentName?: string
  initialJSON?: JSONContent
  initialValue?: string
  /** While it is false the editor may hold part of the note only, and nothing is saved. */
  editable?: boolean
  placeholder?: string
  className?: string
  onEditorReady?: (editor: Editor) => void
  ref?: Ref<OpenNote>
}

/** A note in the editor, which saves itself when the doctor leaves it. */
export function EditableNote(props: EditableNoteProps) {
  const {
    sessionId,
    documentId,
    streamKey,
    documentName,
    editable = true,
    onEditorReady,
    ref,
    ...shown
  } = props
  // The saver is created once but asks for the ids on each use, so it has to read them through
  // this ref and not from the first render.
  const ids = useLatest({ sessionId, documentId, streamKey })
  const { save: write } = useDocumentSave({ sessionId, documentId, streamKey })
  // Kept in state because the saver counts edits against those already queued; a new one on a
  // later render would forget which edits are unsaved.
  const [saver] = useState(() => new NoteSaver(() => ids.current, write))
  const [extensions] = useState(() => buildNoteEditorExtensions())
  const [editor, setEditor] = useState<Editor | null>(null)
  const editorRef = useRef<NoteEditorHandle>(null)

  // Declared before the effect that opens the saver, so when both run together, a change that the
  // callback makes at once is already in the document the saver takes as its starting point.
  useEffect(() => {
    if (editor) onEditorReady?.(editor)
  }, [editor, onEditorReady])
  // The cleanup returned by open stops the autosave and saves the last edits, both on unmount and
  // when editable turns false. Opening while only part of the note is loaded would make that part
  // the saved state.
  useEffect(() => (editor && editable ? saver.open(editor) : undefined), [editor, editable, saver])
  useEffect(
    () => (editor && editable && documentId ? keepSuggestions(editor, documentId) : undefined),
    [editor, editable, documentId],
  )
  useNoteEditorRegistration(sessionId, documentId, editorRef, saver.save)
  // Both getters give undefined until the editor exists. Here save is used and not saveIfNeeded,
  // because a caller may have changed the document without the editor reporting it.
  useImperativeHandle(
    ref,
    () => ({
      getMarkdown: () => editorRef.current?.getInstance()?.getMarkdown(),
      getJson: () => editorRef.current?.getInstance()?.getJSON(),
      save: saver.save,
    }),
    [saver],
  )

  const favouriteNote = useMemo(
    () => (documentId ? { documentId, documentName: documentName || 'Note', save: saver.save } : undefined),
    [documentId, documentName, saver],
  )
  // Leaving the editor without new edits writes nothing new, though it does retry a save that
  // failed earlier. The result is ignored because the notice below shows a failure.
  const saveOnBlur = useMemo(() => () => void saver.saveIfNeeded(), [saver])
  const addTypedAhead = useCallback((started: Editor) => insertTypedAhead(started, documentId), [documentId])

  return (
    <>
      <TiptapWysiwygEditor
        {...shown}
        ref={editorRef}
        customExtensions={extensions}
        editable={editable}
        showToolbar={editable}
        favouriteNote={favouriteNote}
        onChange={saver.noteChange}
        onBlur={saveOnBlur}
        onEditorReady={setEditor}
        onStartedUp={addTypedAhead}
      />
      {editable && <SaveFailedNotice documentId={documentId} onRetry={saver.save} />}
    </>
  )
}

/**
 * Each typed line becomes its own paragraph at the selection, so "Pain" and "since Monday" give
 * two paragraphs. Focus is restored even if no line was typed, and without lines no transaction is
 * sent, so the note does not count as edited.
 */
function insertTypedAhead(editor: Editor, documentId: string): void {
  const typed = takeTypedAhead(documentId)
  if (typed?.hasFocus) editor.view.focus()
  if (!typed?.lines.length) return
  const paragraphs = typed.lines.map((text) => textBlock('paragraph', text))
  editor.chain().insertContent(paragraphs).setMeta(userEdit, true).run()
}

/**
 * Defined outside the component because useSyncExternalStore subscribes again whenever it is given
 * a different function.
 */
const subscribeToSaves = (listener: () => void) => saveOutcomeChanged.add(listener)

/** Floats, so that the text under the caret does not move when it appears. */
function SaveFailedNotice({ documentId, onRetry }: { documentId: string; onRetry: () => Promise<boolean> }) {
  const hasFailed = useSyncExternalStore(subscribeToSaves, () => hasFailedSave(documentId))
  const [isRetrying, setIsRetrying] = useState(false)
  if (!hasFailed) return null
  // The flag is reset after success too: the notice then renders nothing but stays mounted, and a
  // later failure must find the button ready.
  const retry = async () => {
    setIsRetrying(true)
    await onRetry()
    setIsRetrying(false)
  }
  return (
    <div
      data-no-print
      data-save-notice
      className="pointer-events-none sticky bottom-3 z-20 mt-auto flex justify-center px-6"
    >
      <Notice
        tone="warning"
        title={SAVE_FAILED}
        className="pointer-events-auto py-1.5 shadow-overlay"
        action={
          <ButtonWrapper
            variant="outline"
            size="sm"
            isLoading={isRetrying}
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => void retry()}
          >
            Try again
          </ButtonWrapper>
        }
      />
    </div>
  )
}
