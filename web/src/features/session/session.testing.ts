/*
 * Helpers for tests that fill the app's real store with a session and its notes, and put it back
 * afterwards.
 */
import { newSessionDocument, useAppStore, type SessionContent, type SessionDocument } from '@/core/store'

/**
 * The id doubles as the name, unless `more` overrides it.
 */
export const note = (document_id: string, more: Partial<SessionDocument> = {}) =>
  newSessionDocument({
    document_id,
    document_name: document_id,
    document_type: 'notes',
    ...more,
  })

/** Creates or changes the session "s1". */
export const setSession = (content: Partial<SessionContent>) =>
  useAppStore.getState().setSessionV2Content('s1', content)

/**
 * `true` replaces the whole state instead of merging, so keys added by a test vanish too.
 */
export const resetStore = () => useAppStore.setState(useAppStore.getInitialState(), true)
