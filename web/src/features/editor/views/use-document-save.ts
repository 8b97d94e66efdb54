import type { JSONContent } from '@tiptap/core'
import { useMemo } from 'react'
import { useLatest } from '@/core/ui'
import { setStreamContent } from '@/features/note'
import { documentSaveQueue } from '@/features/note/documents'

export interface NoteIds {
  sessionId: string
  /** Empty until the run has a document id. */
  documentId: string
  /** For a note that is shown under a run's key, which then also keys its save status. */
  streamKey?: string
}

export interface NoteForms {
  json?: JSONContent
  markdown: string
  staysPublished?: boolean
}

/** Saves the doctor's edits of a note. Has a stable identity, and uses the ids of the latest render. */
export function useDocumentSave(ids: NoteIds) {
  const latest = useLatest(ids)
  return useMemo(
    () => ({
      save: ({ json, markdown, staysPublished }: NoteForms) => {
        const { sessionId, documentId, streamKey } = latest.current
        if (streamKey) setStreamContent(streamKey, json, markdown)
        return documentSaveQueue({
          sessionId,
          documentId,
          statusKey: streamKey,
          json,
          markdown,
          staysPublished,
          ifOutdated: 'separate',
        })
      },
    }),
    [latest],
  )
}
