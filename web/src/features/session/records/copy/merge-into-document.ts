import type { JSONContent } from '@tiptap/core'
import { sessionOf, useAppStore } from '@/core/store'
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
  fetchDocumentMarkdown,
  inSaveOrder,
  saveMarkdownThenJson,
  sessionDocumentOf,
  unsavedRequestOf,
} from '@/features/note/documents'
import { blocksToMarkdown } from '@/features/note/sections'
import { isPatientLeaving } from '../../patient-lock'
import type { CopyMergeResult, CopyPosition } from '../merge/merge-copy'
import { childrenOf, isEmptyParagraph } from '../merge/nodes'

export type CopyOutcome = CopyMergeResult['outcome'] | 'failed'

export const leavesUnchanged = (outcome: CopyOutcome) => ['different', 'present', 'empty'].includes(outcome)

async function saveUnsavedText(sessionId: string, documentId: string): Promise<boolean> {
  const editor = getOpenEditor(sessionId, documentId)
  if (editor) return editor.save()
  await awaitDocumentSaves(documentId)
  const failed = unsavedRequestOf(documentId)
  return !failed || documentSaveQueue(failed)
}

/** Null if either the JSON or the markdown can't be read. */
async function readBothForms(sessionId: string, documentId: string) {
  const { content: known, get_url } = sessionDocumentOf(sessionOf(sessionId), documentId) ?? {}
  const [content, markdown] = await Promise.all([
    loadDocument(sessionId, documentId),
    known?.trim() ? known : fetchDocumentMarkdown(sessionId, documentId, get_url),
  ])
  if (content.status === 'error' || markdown === null) return null
  if (content.status === 'empty') return { blocks: [], markdown }
  if (content.source === 'markdown')
    return { blocks: childrenOf(storedMarkdownToJson(content.initialValue)), markdown: content.initialValue }
  const blocks = childrenOf(content.initialJSON)
  const text = markdown.trim() ? markdown : blocksToMarkdown(blocks)
  // If only the markdown gets written, the next attempt starts from this again and adds nothing twice.
  useAppStore.getState().setSessionV2Document(sessionId, documentId, { content: text })
  return { blocks, markdown: text }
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

/** Adds to a stored document. It never writes back less than the document holds: when in doubt, it fails. */
export async function mergeIntoDocument({
  sessionId,
  documentId,
  position,
  merge,
}: MergeRequest): Promise<CopyOutcome> {
  if (!(await saveUnsavedText(sessionId, documentId))) return 'failed'
  const wasEdited = watchForEdits(sessionId, documentId)
  return inSaveOrder(documentId, async () => {
    const stored = await readBothForms(sessionId, documentId)
    if (!stored || wasEdited() || isPatientLeaving(sessionId)) return 'failed'
    const existing = stored.blocks.slice(
      0,
      stored.blocks.findLastIndex((block) => !isEmptyParagraph(block)) + 1,
    )
    const { outcome, mergedContent, block } = merge(existing)
    if (leavesUnchanged(outcome)) return outcome

    const json = readableDocument({ type: 'doc', content: mergedContent }, noteSchema())
    if (!json) return 'failed'
    const parts = position === 'top' ? [block, stored.markdown] : [stored.markdown, block]
    const markdown = parts.filter((part) => part.trim()).join('\n\n')
    const isSaved = await saveMarkdownThenJson({ sessionId, documentId, json, markdown })
    // What the doctor typed meanwhile will be saved over the copy.
    return isSaved && !wasEdited() ? outcome : 'failed'
  })
}
