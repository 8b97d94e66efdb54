import { create } from 'zustand'
import { firstIdOf, sessionReplaced } from '@/features/recording/engine'

export type UploadStep = 'voice' | 'transcript'

interface UploadDraft {
  audioFile: File | null
  transcript: string
  isSending: boolean
  failure: { step: UploadStep; message: string } | null
}

const EMPTY: UploadDraft = { audioFile: null, transcript: '', isSending: false, failure: null }

/** By session. What was picked or pasted outlives the page, since it can fail after the doctor has left it. */
const useDrafts = create<Record<string, UploadDraft>>(() => ({}))

sessionReplaced.add((sessionId) => changeUploadDraft(sessionId, { failure: null }))

export const useUploadDraft = (sessionId: string) =>
  useDrafts((drafts) => drafts[firstIdOf(sessionId)] ?? EMPTY)

export function changeUploadDraft(sessionId: string, change: Partial<UploadDraft>): void {
  const id = firstIdOf(sessionId)
  useDrafts.setState((drafts) => ({ [id]: { ...(drafts[id] ?? EMPTY), ...change } }))
}

export const clearUploadDraft = (sessionId: string) => changeUploadDraft(sessionId, EMPTY)
