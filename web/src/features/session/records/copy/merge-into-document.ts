import type { JSONContent } from '@tiptap/core'
import {
  editorMarkdown,
  loadDocument,
  noteSchema,
  readableDocument,
  storedMarkdownToJson,
} from '@/features/editor'
import { getOpenEditor } from '@/features/note'
import {
  awaitDocumentSaves,
  documentSaveQueue,
  inSaveOrder,
  knownVersions,
  saveMarkdownThenJson,
  unsavedRequestOf,
} from '@/features/note/documents'
import { blocksToMarkdown, comparableContent } from '@/features/note/sections'
import { isPatientLeaving } from '../../patient-lock'
import type { CopyMergeResult, CopyPosition } from '../merge/merge-copy'
import { childrenOf, withoutBlankEnd } from '../merge/nodes'
import { mergeIntoEditor } from './merge-into-editor'

export type CopyOutcome = CopyMergeResult['outcome'] | 'failed'

export const leavesUnchanged = (outcome: CopyOutcome) => ['different', 'present', 'empty'].includes(outcome)

async function saveUnsavedText(sessionId: string, documentId: string): Promise<boolean> {
  const editor = getOpenEditor(sessionId, documentId)
  if (editor) return editor.save()
  await awaitDocumentSaves(documentId)
  const failed = unsavedRequestOf(documentId)
  return !failed || documentSaveQueue(failed)
}

/** Null if it can't be read. The markdown is made from the blocks, since its copies may be older or newer. */
async function readStored(sessionId: string, documentId: string) {
  const content = await loadDocument(sessionId, documentId)
  if (content.status === 'error') return null
  if (content.status === 'empty') return { blocks: [], markdown: '' }
  if (content.source === 'markdown')
    return { blocks: childrenOf(storedMarkdownToJson(content.initialValue)), markdown: content.initialValue }
  const blocks = childrenOf(content.initialJSON)
  return { blocks, markdown: blocksToMarkdown(blocks) }
}

/** The returned function tells whether the doctor has typed into the document since this call. */
function watchForEdits(sessionId: string, documentId: string): () => boolean {
  const editor = getOpenEditor(sessionId, documentId)?.getEditor()
  const before = editor && editorMarkdown(editor)
  return () =>
    unsavedRequestOf(documentId) !== undefined ||
    Boolean(editor && !editor.isDestroyed && editorMarkdown(editor) !== before)
}

interface MergeRequest {
  sessionId: string
  documentId: string
  position: CopyPosition
  merge: (existing: JSONContent[]) => CopyMergeResult
}

/**
 * Adds to a stored document. It never writes back less than the document holds: when in doubt, it fails. `isShown` says that
 * the open note has the addition too. Otherwise it has to be read again.
 */
export async function mergeIntoDocument({
  sessionId,
  documentId,
  position,
  merge,
}: MergeRequest): Promise<{ outcome: CopyOutcome; isShown?: boolean }> {
  const failed = { outcome: 'failed' } as const
  if (!(await saveUnsavedText(sessionId, documentId))) return failed
  const wasEdited = watchForEdits(sessionId, documentId)
  return inSaveOrder(documentId, async () => {
    const known = unsavedRequestOf(documentId) ? undefined : knownVersions.get(documentId)?.latest
    const stored = await readStored(sessionId, documentId)
    if (!stored || isPatientLeaving(sessionId)) return failed
    const isChangedElsewhere =
      known && comparableContent(known) !== comparableContent({ type: 'doc', content: stored.blocks })
    const openEditor = () => {
      const open = isChangedElsewhere ? null : getOpenEditor(sessionId, documentId)
      return open?.isEditable() ? open.getEditor() : null
    }
    if (wasEdited() && !openEditor()) return failed
    const { outcome, mergedContent, block } = merge(withoutBlankEnd(stored.blocks))
    if (leavesUnchanged(outcome)) return { outcome }

    const json = readableDocument({ type: 'doc', content: mergedContent }, noteSchema())
    if (!json) return failed
    const parts = position === 'top' ? [block, stored.markdown] : [stored.markdown, block]
    const markdown = parts.filter((part) => part.trim()).join('\n\n')
    if (!(await saveMarkdownThenJson({ sessionId, documentId, json, markdown }))) return failed
    const editor = openEditor()
    const isShown = editor !== null
    if (isShown) {
      mergeIntoEditor(editor, merge)
      // The editor doesn't know of the save above: an undo would take it back to what it saved last, and save nothing
      void getOpenEditor(sessionId, documentId)?.save()
    }
    // What the doctor typed meanwhile will be saved over the copy.
    return wasEdited() && !isShown ? failed : { outcome, isShown }
  })
}
