import { create } from 'zustand'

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

export const useUploadDraft = (sessionId: string) => useDrafts((drafts) => drafts[sessionId] ?? EMPTY)

export const changeUploadDraft = (sessionId: string, change: Partial<UploadDraft>) =>
  useDrafts.setState((drafts) => ({ [sessionId]: { ...(drafts[sessionId] ?? EMPTY), ...change } }))

export const clearUploadDraft = (sessionId: string) => useDrafts.setState({ [sessionId]: EMPTY })
