/*
 * Converts the markdown to editor nodes and merges them in at the top of the context document,
 * which is created first if need be.
 */
import { storedMarkdownToJson } from '@/features/editor'
import { ensureContextDocument } from '@/features/recording/engine'
import { mergeIntoDocument } from '../records/copy/merge-into-document'
import { childrenOf, normalised, textOf } from '../records/merge/nodes'
import { inContextOrder } from './context-order'

/** Puts markdown above the text of a session's context, unless it is there already. True when the context has it. */
export function prependToContext(sessionId: string, markdown: string): Promise<boolean> {
  const added = storedMarkdownToJson(markdown)
  // Finding the document and merging share one turn, so that a second call can't work from text
  // that the first is about to change.
  return inContextOrder(sessionId, async () => {
    const documentId = await ensureContextDocument(sessionId)
    if (!documentId) return false
    const { outcome } = await mergeIntoDocument({
      sessionId,
      documentId,
      position: 'top',
      merge(existing) {
        // Compares text and not nodes.
        const isPresent = normalised(textOf({ content: existing })).includes(normalised(textOf(added)))
        return {
          outcome: isPresent ? 'present' : 'copied',
          mergedContent: [...childrenOf(added), ...existing],
          block: markdown,
        }
      },
    })
    // "Present" counts as success too, so movePreparation may repeat a call whose text had already
    // arrived.
    return outcome !== 'failed'
  })
}
