import { create } from 'zustand'
import { sessionReplaced } from '@/features/recording/engine'

export type UploadStep = 'voice' | 'transcript'

interface UploadDraft {
  audioFile: File | null
  transcript: string
  isSending: boolean
  failure: { step: UploadStep; message: string } | null
}

const EMPTY: UploadDraft = { audioFile: null, transcript: '', isSending: false, failure: null }

/** By session. What was picked or pasted outlives the page: it can still fail when the doctor is with the next patient. */
const useDrafts = create<Record<string, UploadDraft>>(() => ({}))

/** For a session that took another's place: the id under which their common draft is kept. */
const sharedIds = new Map<string, string>()
const draftIdOf = (sessionId: string) => sharedIds.get(sessionId) ?? sessionId

sessionReplaced.add((from, to) => {
  sharedIds.set(to, draftIdOf(from))
  changeUploadDraft(to, { failure: null })
})

export const useUploadDraft = (sessionId: string) =>
  useDrafts((drafts) => drafts[draftIdOf(sessionId)] ?? EMPTY)

export function changeUploadDraft(sessionId: string, change: Partial<UploadDraft>): void {
  const id = draftIdOf(sessionId)
  useDrafts.setState((drafts) => ({ [id]: { ...(drafts[id] ?? EMPTY), ...change } }))
}

export const clearUploadDraft = (sessionId: string) => changeUploadDraft(sessionId, EMPTY)
