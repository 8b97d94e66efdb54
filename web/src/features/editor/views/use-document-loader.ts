/*
 * Keeps the load state of one document together with a version number that tells an editor when to
 * rebuild. Unsaved content comes first, then a seed, and only otherwise does an effect read the
 * document. Reloading just sets the state back to loading, which makes the same effect read again.
 * The status is also mirrored into the app store.
 */
import type { JSONContent } from '@tiptap/core'
import { useCallback, useEffect, useState } from 'react'
import { useAppStore } from '@/core/store'
import {
  contentFromJson,
  fetchDocument,
  readNoteContent,
  unsavedContentOf,
  type NoteContent,
} from '@/features/note/documents'
import { noteSchema } from '../schema/note-extensions'
import { readableDocument } from '../schema/readable-document'

export type DocumentLoadState = { status: 'loading' } | NoteContent

const LOADING: DocumentLoadState = { status: 'loading' }

/** `readNoteContent`, accepting only JSON that the note editor can open. */
export const loadDocument = (sessionId: string, documentId: string) =>
  readNoteContent(sessionId, documentId, (json) => readableDocument(json, noteSchema()) !== undefined)

interface Load {
  of: string
  state: DocumentLoadState
  /** Incremented for each new content. */
  version: number
}

/** Loads a document for an editor, which should be keyed by `version`. A `seed` is shown in place of the first load. */
export function useDocumentLoader(
  sessionId: string,
  documentId: string | null | undefined,
  seed?: JSONContent,
) {
  // Names the document that a load belongs to, so that content of the previous one is recognised
  // as stale.
  const of = `${sessionId}/${documentId}`
  const firstLoad = (version: number): Load => {
    if (!documentId) return { of, state: { status: 'empty' }, version }
    return { of, state: unsavedContentOf(documentId) ?? (seed ? contentFromJson(seed) : LOADING), version }
  }
  const [stored, setLoad] = useState(() => firstLoad(0))
  const load = stored.of === of ? stored : firstLoad(stored.version + 1)
  // Set during rendering, so React renders again before showing the old document under the new id.
  // Switching at version 3 continues with 4; starting from 0 would let an editor key repeat.
  if (load !== stored) setLoad(load)
  const { state, version } = load

  useEffect(() => {
    if (!documentId) return undefined
    if (state.status !== 'loading') {
      // Content that came without a read still needs the record's status and URLs
      if (version === 0 && state.status === 'ready') void fetchDocument(sessionId, documentId)
      return undefined
    }
    // Cleared when the document or version changes, so a slow read can't replace newer content.
    let isWanted = true
    void loadDocument(sessionId, documentId).then((content) => {
      if (isWanted) setLoad({ of, state: content, version: version + 1 })
    })
    return () => {
      isWanted = false
    }
  }, [sessionId, documentId, of, state.status, version])

  useEffect(() => {
    const status = state.status === 'empty' ? 'ready' : state.status
    if (documentId) useAppStore.getState().setDocLoadStatus(sessionId, documentId, status)
  }, [sessionId, documentId, state.status])

  const show = useCallback(
    (next: DocumentLoadState) => setLoad((now) => ({ ...now, state: next, version: now.version + 1 })),
    [],
  )
  // Raises the version twice in all: from 1 to 2 for loading, then to 3 with the content. As an
  // effect dependency, the version also restarts a read that is still under way.
  const reload = useCallback(() => show(LOADING), [show])
  const setDocumentContent = useCallback((json: JSONContent) => show(contentFromJson(json)), [show])
  return { state, version, reload, setDocumentContent }
}
