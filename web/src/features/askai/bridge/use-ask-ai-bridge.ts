import { useMemo } from 'react'
import { useStore } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import { useAppStore, useSession } from '@/core/store'
import { askAiPanelStore } from '../panel-store'
import { downloadFile, getFile } from '../tools/generated-files'
import {
  activeNoteOf,
  buildContextSnapshot,
  type AskAiContextSnapshot,
  type ReadableNote,
} from './context-snapshot'
import { saveConversationId } from '../conversation-id'
import { useDocumentsLoaded } from './use-documents-loaded'

/** What the chat knows of its scribe session. */
export interface AskAiBridge {
  sessionId: string
  /** The session and the contents of its documents have loaded. */
  isReady: boolean
  /** The open tab, when the assistant can read it. */
  activeNote?: ReadableNote
  doctor?: { firstName: string; salutation?: string }
  conversationId?: string
  getContextSnapshot: () => AskAiContextSnapshot
  saveConversationId: (id: string) => void
  getFile: typeof getFile
  downloadFile: typeof downloadFile
}

export function useAskAiBridge(sessionId: string): AskAiBridge {
  const isOpen = useStore(askAiPanelStore, (state) => state.isOpen)
  // Until its details have loaded, a session's conversation is unknown, and a new chat would replace it
  const isKnown = useSession(sessionId, (session) => session !== undefined && !session.ui.loading)
  const isReady = useDocumentsLoaded(sessionId, isOpen) && isKnown
  const activeNote = useSession(sessionId, useShallow(activeNoteOf))
  const conversationId = useSession(sessionId, (session) => session?.conversation_id ?? undefined)
  const firstName = useAppStore((state) => state.loggedInUserDetails?.fn)
  const salutation = useAppStore((state) => state.loggedInUserDetails?.s)

  return useMemo(
    () => ({
      sessionId,
      isReady,
      activeNote,
      doctor: firstName ? { firstName, salutation } : undefined,
      conversationId,
      getContextSnapshot: () => buildContextSnapshot(sessionId),
      saveConversationId: (id) => void saveConversationId(sessionId, id),
      getFile,
      downloadFile,
    }),
    [sessionId, isReady, activeNote, firstName, salutation, conversationId],
  )
}
