import type { Editor, JSONContent } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { AutosaveTimer } from '@common/autosave-timer.ts'
import { tellDoctor } from '@/core/messages'
import { addExpiredSignOutHold, addLocalDataCleaner } from '@/core/request'
import { sessionOf, useAppStore, type DocumentSaveStatus } from '@/core/store'
import { toast } from '@/core/ui'
import { configByRowName, isRowEmpty } from '@/features/note/blocks'
import {
  awaitDocumentSaves,
  documentSaveQueue,
  hasFailedSave,
  hasUnsavedRequests,
  isDocumentSaving,
  saveOutcomeChanged,
  sessionDocumentOf,
  unsavedRequestOf,
} from '@/features/note/documents'
import { isOnlySuggested } from '@/features/note/sections'
import { isBlankEntry, isEmptySubLabel } from '../blocks/line-items/fields'
import { editorMarkdown } from '../interchange/editor-markdown'
import type { NoteIds, NoteForms } from './use-document-save'

export const SAVE_FAILED = 'This note could not be saved.'

const unsavedToastId = (documentId: string) => `unsaved-${documentId}`

/** The open notes, and closed ones whose edits the server does not have yet. */
const watched = new Set<NoteSaver>()

// The queue retries the failed save of a closed note
saveOutcomeChanged.add(() => {
  for (const saver of watched) saver.endIfSaved()
})

function saveBeforeUnload(event: Event): void {
  // A table cell commits its text when it loses the focus
  document.querySelector<HTMLElement>('.scribe-editor :focus')?.blur()
  for (const saver of watched) {
    if (!saver.hasUnsavedEdits()) continue
    void saver.saveIfNeeded()
    // The requests would be aborted with the page, so the host asks the doctor first
    event.preventDefault()
  }
}

// A doctor who is signed out can save nothing, and must not be kept on the page
addLocalDataCleaner(() => window.removeEventListener('beforeunload', saveBeforeUnload))

// Unsaved edits exist only in this page, so the doctor gets the chance to copy them
addExpiredSignOutHold(() => {
  // The context has no saver, but its failed saves are in the queue too
  if (!hasUnsavedRequests() && ![...watched].some((saver) => saver.hasUnsavedEdits())) return false
  toast.error('Your session has expired, and a note has unsaved changes.', {
    id: 'expired-with-unsaved-note',
    description: 'Copy the text you need, then log out and log in again.',
    untilDismissed: true,
  })
  return true
})

function isBlank(node: Node): boolean {
  const config = configByRowName(node.type.name)
  return config ? isRowEmpty(config, node.attrs) : isBlankEntry(node) || isEmptySubLabel(node)
}

/** Nobody sees a new entry or row in the record or on paper before something is typed there. */
function areSameButForBlanks(one: Node, other: Node): boolean {
  // This runs on every key, and all but the text being typed is shared with the saved note
  if (one === other || one.isTextblock) return one.eq(other)
  const filled = one.children.filter((child) => !isBlank(child))
  const otherFilled = other.children.filter((child) => !isBlank(child))
  return (
    one.sameMarkup(other) &&
    filled.length === otherFilled.length &&
    filled.every((child, index) => areSameButForBlanks(child, otherFilled[index]!))
  )
}

/** What only the screen shows: neither the record nor the paper has suggestions or a table's column widths. */
const SCREEN_ONLY = ['aiSuggestions', 'suggested_values', 'handled_suggestions', 'columnWidths']

/** A blank at the end of a text, or a blank line, changes nothing that is published. */
function withoutBlankEnds(nodes: JSONContent[]): JSONContent[] {
  const last = nodes.at(-1)
  if (last?.text) return [...nodes.slice(0, -1), { ...last, text: last.text.trimEnd() }]
  return nodes.filter(
    ({ type, content = [] }) => type !== 'paragraph' || content.some(({ text }) => text?.trim()),
  )
}

const publishedPart = (doc: Node) =>
  JSON.stringify(doc, (name, value: unknown) => {
    if (SCREEN_ONLY.includes(name)) return undefined
    // The text of a table's cell or a title
    if (typeof value === 'string' && name !== 'text') return value.trimEnd()
    if (name !== 'content' || !Array.isArray(value)) return value
    return withoutBlankEnds(value as JSONContent[]).filter((node) => !isOnlySuggested(node))
  })

/** Decides when one editor's note has to be saved, and makes sure that no edit is missed. */
export class NoteSaver {
  private editor: Editor | null = null
  /** The document as it was loaded or last handed to the save queue. */
  private savedDoc: Node | null = null
  private changes = 0
  private queuedChanges = 0
  private isClosed = false
  private readonly autosave = new AutosaveTimer(() => this.saveInPassing())
  private readonly ids: () => NoteIds
  private readonly write: (forms: NoteForms) => Promise<boolean>

  constructor(ids: () => NoteIds, write: (forms: NoteForms) => Promise<boolean>) {
    this.ids = ids
    this.write = write
  }

  /** From now on the editor holds the whole note. Returns the function to call when it unmounts. */
  open(editor: Editor): () => void {
    this.editor = editor
    this.savedDoc = editor.state.doc
    this.isClosed = false
    watched.add(this)
    window.addEventListener('beforeunload', saveBeforeUnload)
    const { documentId } = this.ids()
    if (hasFailedSave(documentId)) {
      toast.dismiss(unsavedToastId(documentId))
      this.setStatus('error')
      void this.saveIfNeeded()
    }
    return () => {
      this.isClosed = true
      this.autosave.stop()
      void this.saveLastEdits()
    }
  }

  noteChange = (): void => {
    if (this.isAsSaved()) return this.forgetEdits()
    this.changes++
    this.setStatus('typing')
    watched.add(this)
    if (this.isClosed) void this.saveLastEdits()
    else this.autosave.restart()
  }

  /** Edits that were reverted, by Escape or undo, need no save and must not unpublish the note. */
  private isAsSaved(): boolean {
    const { documentId } = this.ids()
    if (!this.savedDoc || isDocumentSaving(documentId) || hasFailedSave(documentId)) return false
    const doc = this.editor?.state.doc
    return !!doc && areSameButForBlanks(doc, this.savedDoc)
  }

  private forgetEdits(): void {
    this.autosave.stop()
    if (this.changes === this.queuedChanges) return
    this.changes = this.queuedChanges
    this.setStatus(this.queuedChanges ? 'synced' : 'idle')
  }

  hasUnsavedEdits(): boolean {
    return this.changes > this.queuedChanges || unsavedRequestOf(this.ids().documentId) !== undefined
  }

  /** Only reads the editor, so the doctor can go on typing. */
  private saveInPassing(): void {
    if (this.changes === this.queuedChanges) return
    if (this.isAsSaved()) return this.forgetEdits()
    // One save at a time, or they would pile up
    if (isDocumentSaving(this.ids().documentId)) this.autosave.restart()
    else void this.saveIfNeeded()
  }

  /** Saves new edits, or retries a save that failed. True once the server has everything. */
  saveIfNeeded = async (): Promise<boolean> => {
    const { documentId, streamKey } = this.ids()
    const { editor } = this
    if (!editor) return !hasFailedSave(documentId)
    if (this.changes > this.queuedChanges) {
      const { doc } = editor.state
      const staysPublished = !!this.savedDoc && publishedPart(doc) === publishedPart(this.savedDoc)
      this.queuedChanges = this.changes
      this.savedDoc = doc
      const forms = { json: editor.getJSON(), markdown: editorMarkdown(editor), staysPublished }
      return this.settle(this.write(forms))
    }
    const failed = unsavedRequestOf(documentId)
    if (failed && !isDocumentSaving(documentId)) {
      return this.settle(documentSaveQueue({ ...failed, statusKey: streamKey, preserveTyping: false }))
    }
    await awaitDocumentSaves(documentId)
    return !hasFailedSave(documentId)
  }

  /** For callers that may have changed the document themselves, which the editor does not report. */
  save = (): Promise<boolean> => {
    if (this.changes === this.queuedChanges && this.hasUnreportedText()) this.noteChange()
    return this.saveIfNeeded()
  }

  /** Compares the text, since plugins add and remove blank slots as the caret moves. */
  private hasUnreportedText(): boolean {
    const { editor, savedDoc } = this
    if (!editor || !savedDoc || editor.isDestroyed || editor.state.doc.eq(savedDoc)) return false
    return editor.storage.markdown?.serializer.serialize(savedDoc) !== editorMarkdown(editor)
  }

  private async settle(saving: Promise<boolean>): Promise<boolean> {
    const carriedChanges = this.queuedChanges
    const isSaved = await saving
    if (this.changes > carriedChanges) this.setStatus('typing')
    return isSaved
  }

  /** A closed note is watched until its last edits are saved. */
  endIfSaved(): void {
    if (!this.isClosed || this.hasUnsavedEdits()) return
    watched.delete(this)
    toast.dismiss(unsavedToastId(this.ids().documentId))
  }

  /** The note's inline notice has unmounted with its view, so a failure is shown in a toast. */
  private async saveLastEdits(): Promise<void> {
    await this.saveIfNeeded()
    if (!this.isClosed) return
    this.endIfSaved()
    const { sessionId, documentId } = this.ids()
    if (!hasFailedSave(documentId)) return
    const name = sessionDocumentOf(sessionOf(sessionId), documentId)?.document_name || 'the note'
    tellDoctor({
      sessionId,
      text: SAVE_FAILED,
      details: `Keep the app open. It goes on trying to save ${name}.`,
      isLosing: true,
      id: unsavedToastId(documentId),
    })
  }

  private setStatus(status: DocumentSaveStatus): void {
    const { sessionId, documentId, streamKey = documentId } = this.ids()
    // This runs on every keystroke, and a write notifies all of the store's subscribers
    if (sessionOf(sessionId)?.ui.save_status_by_doc[streamKey] === status) return
    useAppStore.getState().setDocSaveStatus(sessionId, streamKey, status)
  }
}
