/*
 * Renders the note editor with its toolbar, its text box and the controls that float over the
 * text. One EditorActivity per mounted component links the parts: its exec goes into the
 * extensions and the toolbar, its pointer handlers sit on the text box, and an effect connects it
 * to the editor once that exists. Until then the editor is null and the overlays are left out. The
 * change callback carries no content; a parent reads that through the handle.
 */
import type { Editor } from '@tiptap/core'
import { EditorContent } from '@tiptap/react'
import { memo, useEffect, useImperativeHandle, useRef, useState, type ReactNode, type Ref } from 'react'
import { cn, Notice, useLatest } from '@/core/ui'
import { BlockDragHandle } from '../drag/block-drag-handle'
import type { FavouriteNoteStarProps } from '../favourites/favourite-note-star'
import { NotCodifiedTooltip } from '../overlays/not-codified-tooltip'
import { TableHoverControls } from '../overlays/table-hover-controls'
import { NoteEditorToolbar } from '../toolbar/note-editor-toolbar'
import type { ExecCommand } from './commands'
import { EditorActivity } from './editor-activity'
import { createEditorHandle, type NoteEditorHandle } from './editor-handle'
import { settleDocument, useCreatedEditor, type EditorSetup } from './use-created-editor'
import { tabFromCaret } from './tab-in-text'
import './editor.css'

export interface TiptapWysiwygEditorProps extends EditorSetup {
  /** The doctor changed something. Read the content through the handle when it is time to save. */
  onChange: () => void
  /** The doctor left the editor. May be called twice for one departure. */
  onBlur?: () => void
  onFocusChange?: (focused: boolean, exec: ExecCommand) => void
  /**
   * Comes after the document has settled and the callbacks are connected. Unreadable content does
   * not get this far, since no editor is handed out for it.
   */
  onEditorReady?: (editor: Editor) => void
  /** The editor can take the focus. */
  onStartedUp?: (editor: Editor) => void
  showToolbar?: boolean
  /** Rendered between the toolbar and the text. */
  toolbarActions?: ReactNode
  favouriteNote?: FavouriteNoteStarProps
  /** For the box around the text, which has its own margins. */
  className?: string
  ref?: Ref<NoteEditorHandle>
}

/** The one rich-text editor. Put it into a scroll container without padding: its toolbar sticks to the top. */
export const TiptapWysiwygEditor = memo(function TiptapWysiwygEditor(props: TiptapWysiwygEditorProps) {
  const { editable = true, showToolbar = true, toolbarActions, favouriteNote, className, ref } = props
  // The effect below connects once per editor, not at each render. Its callbacks go through this
  // ref, or they would keep calling the functions of an old render.
  const latest = useLatest(props)
  const wrapperRef = useRef<HTMLDivElement>(null)
  const containerRef = useRef<HTMLDivElement>(null)
  // Kept in state so that the same instance lasts across renders: the extensions receive its exec
  // only once, when the editor's options are built.
  const [activity] = useState(() => new EditorActivity())
  const [focused, setFocused] = useState(false)
  const { editor, isUnreadable } = useCreatedEditor(props, activity.exec)

  // Built first with a null editor, then again when the editor arrives.
  useImperativeHandle(ref, () => createEditorHandle(editor, activity), [editor, activity])

  useEffect(() => {
    if (!editor || editor.isDestroyed) return undefined
    // Must precede the connection, so that this tidying transaction is not reported to the parent
    // as the doctor's change.
    settleDocument(editor)
    const disconnect = activity.connect(editor, wrapperRef.current!, containerRef.current!, {
      onStartedUp: () => latest.current.onStartedUp?.(editor),
      onChange: () => latest.current.onChange(),
      onBlur: () => latest.current.onBlur?.(),
      onFocusChange: (isFocused) => {
        setFocused(isFocused)
        latest.current.onFocusChange?.(isFocused, activity.exec)
      },
    })
    latest.current.onEditorReady?.(editor)
    return disconnect
  }, [editor, activity, latest])

  // The editor's options take `editable` from the first render only; later changes arrive here.
  // The comparison avoids a needless setEditable, which by default also emits an update.
  useEffect(() => {
    if (editor && !editor.isDestroyed && editor.isEditable !== editable) editor.setEditable(editable)
  }, [editor, editable])

  // Reports a moved block as a change and then as a departure, in that order, so that a parent
  // that saves on blur already knows of the change.
  const reportMove = () => {
    props.onChange()
    props.onBlur?.()
  }

  // Has to stay below the hooks, which React needs in the same order at each render.
  if (isUnreadable) {
    return (
      <Notice tone="danger" title="Failed to load document" className="m-6">
        It holds content that this version cannot show. The stored note has not been changed.
      </Notice>
    )
  }
  return (
    <div
      ref={wrapperRef}
      className={cn('wysiwyg-wrapper flex flex-col', editable && 'grow', focused && 'wysiwyg-focused')}
    >
      {showToolbar && (
        <NoteEditorToolbar
          editor={editor}
          exec={activity.exec}
          onPress={activity.suppressBlurDuringPress}
          favouriteNote={favouriteNote}
        />
      )}
      {toolbarActions && (
        <div data-no-print className="px-10 pt-3">
          {toolbarActions}
        </div>
      )}
      {/* React's events also arrive here from the popups of node views */}
      <div
        ref={containerRef}
        className={cn('relative max-w-7xl grow px-10 pt-3 pb-6', className)}
        onPointerDownCapture={activity.notePointer}
        onPointerUpCapture={activity.notePointer}
        onClickCapture={activity.notePointer}
        onDropCapture={activity.notePointer}
      >
        <EditorContent editor={editor} onKeyDown={tabFromCaret} />
        {editor && editable && focused && <TableHoverControls editor={editor} containerRef={containerRef} />}
        {editor && <NotCodifiedTooltip containerRef={containerRef} />}
      </div>
      {editable && editor?.schema.nodes.sectionBlock && (
        <BlockDragHandle editor={editor} onMoved={reportMove} />
      )}
    </div>
  )
})
