/*
 * Shows the context of a session in an editor and keeps it saved. SessionContextTab decides when
 * an editor exists: none while a summary is being written, and a new one after each reload
 * request. Each ContextEditor owns one ContextDraft, which loads the stored text, is told of
 * changes and saves them. The draft reaches the live editor through the two functions of
 * editorAccess. Saving happens on blur, on unload, on unmount and when a parent asks through the
 * ref.
 */
import type { JSONContent } from '@tiptap/core'
import {
  useCallback,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  type ReactNode,
  type Ref,
  type RefObject,
} from 'react'
import { useSession } from '@/core/store'
import { ButtonWrapper, Notice, SessionBodySkeleton, Spinner } from '@/core/ui'
import {
  buildNoteEditorExtensions,
  TiptapWysiwygEditor,
  useNoteEditorRegistration,
  useReloadRequest,
  type NoteEditorHandle,
} from '@/features/editor'
import { findContextDocument } from '@/features/recording/engine'
import { useNewestNote } from '../workspace/newest-note'
import { ContextDraft, type EditorAccess } from './context-draft'
import { ContextToolbar } from './context-toolbar'

export interface ContextViewHandle {
  /** Saves any unsaved changes. */
  save(): Promise<boolean>
}

interface SessionContextTabProps {
  sessionId: string
  ref: Ref<ContextViewHandle>
}

const PLACEHOLDER = [
  'Add anything that helps NalvoScribe understand this patient.',
  'Type a note here, or use the buttons above to link one past session or one file.',
  'NalvoScribe reads everything added here when it writes your notes.',
].join('\n')

/** Free text that steers the session's notes, with links to a past session and an attachment. */
export function SessionContextTab({ sessionId, ref }: SessionContextTabProps) {
  const isSeeding = useSession(sessionId, (session) => session?.ui.context_summary_loading ?? false)
  // Stays true once a summary was awaited, so the editor that mounts afterwards loads under the
  // same pill and the display does not switch to the skeleton.
  const [wasSeeding, setWasSeeding] = useState(false)
  // Set during the render, which React allows for a component's own state. The second condition
  // keeps it from looping.
  if (isSeeding && !wasSeeding) setWasSeeding(true)

  // Another computer may add to it while it is open here
  const documentId = useSession(sessionId, () => findContextDocument(sessionId)?.document_id ?? '')
  // The count is the editor's key: going from 0 to 1 discards the editor with its draft and mounts
  // a fresh one that loads the text again.
  const [reloads, setReloads] = useState({ count: 0, hadFocus: false })
  const reload = useCallback(() => {
    // Read before the count changes, because the remount removes the focused element. The new
    // editor takes the focus only if the old one had it, and so doesn't pull it from another
    // field.
    const hadFocus = Boolean(document.activeElement?.closest('.scribe-editor'))
    setReloads(({ count }) => ({ count: count + 1, hadFocus }))
  }, [])
  useNewestNote(sessionId, 'context', documentId)
  useReloadRequest(sessionId, documentId, reload)

  // The editor remounts after a partner's summary has been written, so that it shows the summary.
  if (isSeeding) return <ContextLoadingPill />
  return (
    <ContextEditor
      key={reloads.count}
      takesFocus={reloads.hadFocus}
      ref={ref}
      sessionId={sessionId}
      whileLoading={wasSeeding ? <ContextLoadingPill /> : <SessionBodySkeleton />}
    />
  )
}

function ContextEditor({
  sessionId,
  ref,
  takesFocus,
  whileLoading,
}: SessionContextTabProps & { takesFocus: boolean; whileLoading: ReactNode }) {
  const editorRef = useRef<NoteEditorHandle>(null)
  const [extensions] = useState(buildNoteEditorExtensions)
  // Null until the draft has been opened. An empty array is a loaded context without text, for
  // which the editor starts without initial content.
  const [initialBlocks, setInitialBlocks] = useState<JSONContent[] | null>(null)
  // Starts as "done" because nothing has failed yet. That the text is still being read shows in
  // initialBlocks.
  const [load, setLoad] = useState<'done' | 'failed' | 'retrying'>('done')
  // One draft for the whole life of this editor. The effects, the handle and the callbacks below
  // must all share it, as it holds what is unsaved.
  const [draft] = useState(() => new ContextDraft(sessionId))

  // After a failure the editor opens all the same, so that the doctor can type. The callback
  // clears the notice when the stored text arrives later.
  useEffect(() => {
    void draft.open(editorAccess(editorRef, () => setLoad('done'))).then(({ blocks, hasFailed }) => {
      setInitialBlocks(blocks)
      setLoad(hasFailed ? 'failed' : 'done')
    })
  }, [draft])

  // A layout effect, because its clean-up runs while the editor still exists.
  useLayoutEffect(() => {
    const onUnload = () => void draft.save()
    window.addEventListener('beforeunload', onUnload)
    return () => {
      window.removeEventListener('beforeunload', onUnload)
      void draft.save()
    }
  }, [draft])

  useImperativeHandle(ref, () => ({ save: () => draft.save() }), [draft])
  // The assistant's changes are not reported as typing.
  const saveChange = () => {
    // The draft has to hear of the change first, since onChange does not fire for it.
    draft.handleContextChange()
    return draft.save()
  }
  useNoteEditorRegistration(sessionId, 'context', editorRef, saveChange, load !== 'done')

  // Success saves at once, so that what was typed in the meantime is stored together with the
  // loaded text. It does not set "done" here: the notice goes when the draft calls prepend.
  async function retry(): Promise<void> {
    setLoad('retrying')
    if (await draft.reload()) await draft.save()
    else setLoad('failed')
  }

  if (!initialBlocks) return whileLoading
  return (
    <>
      {load !== 'done' && (
        <Notice
          tone="warning"
          title="The saved context could not be loaded. What you type is added to it once it loads."
          className="mx-5 mt-3"
          action={
            <ButtonWrapper
              variant="outline"
              size="sm"
              isLoading={load === 'retrying'}
              onClick={() => void retry()}
            >
              Try again
            </ButtonWrapper>
          }
        />
      )}
      <div className="flex min-h-0 flex-1 flex-col overflow-x-hidden overflow-y-auto">
        <TiptapWysiwygEditor
          ref={editorRef}
          {...(initialBlocks.length > 0 && { initialJSON: { type: 'doc', content: initialBlocks } })}
          customExtensions={extensions}
          placeholder={PLACEHOLDER}
          toolbarActions={<ContextToolbar sessionId={sessionId} />}
          onChange={() => draft.handleContextChange()}
          onBlur={() => void draft.save()}
          onStartedUp={(editor) => takesFocus && editor.commands.focus('end')}
        />
      </div>
    </>
  )
}

/**
 * The handle is looked up at each call, not when this object is made, because the draft is opened
 * before the editor is rendered. Without an editor, read gives undefined.
 */
const editorAccess = (handle: RefObject<NoteEditorHandle | null>, onRead: () => void): EditorAccess => ({
  read() {
    const editor = handle.current?.getInstance()
    return editor ? { blocks: editor.getJSON().content ?? [], markdown: editor.getMarkdown() } : undefined
  },
  prepend(blocks) {
    // Comes before the check for blocks, so that a stored context that proves to be empty clears
    // the notice too.
    onRead()
    if (!blocks.length) return
    // Not added to the history: an undo must not remove the stored text.
    const chain = handle.current?.getEditor()?.chain().setMeta('addToHistory', false)
    chain?.insertContentAt(0, blocks, { updateSelection: false }).run()
  },
})

function ContextLoadingPill() {
  return (
    <p
      role="status"
      className="m-auto flex items-center gap-2 rounded-full border bg-surface px-4 py-2 text-ink-soft shadow-control"
    >
      <Spinner />
      Loading context
    </p>
  )
}
