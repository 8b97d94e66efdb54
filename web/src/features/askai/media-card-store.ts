import { createStore } from 'zustand'

/** A card that the agent shows under its reply. */
export interface MediaCard {
  title: string
  description?: string
  banner_text?: string
  tags_text?: string
  action?: 'download'
  /** With `action`, the link of a generated file; without, an https image on a known host. */
  link?: string
}

export interface MediaCardEntry {
  id: string
  card: MediaCard
  /** The reply that the card belongs under; null while that reply is running. */
  anchorId: string | null
}

interface MediaCardState {
  entriesBySession: ReadonlyMap<string, readonly MediaCardEntry[]>
  add: (sessionId: string, card: MediaCard) => void
  pin: (sessionId: string, replyId: string) => void
  clear: (sessionId: string) => void
}

const NO_CARDS: readonly MediaCardEntry[] = []

export const mediaCardsOf = (state: MediaCardState, sessionId: string) =>
  state.entriesBySession.get(sessionId) ?? NO_CARDS

/** In memory only, like the generated files that the cards offer. */
export const askAiMediaCardStore = createStore<MediaCardState>((set) => {
  const change = (
    sessionId: string,
    next: (entries: readonly MediaCardEntry[]) => readonly MediaCardEntry[],
  ) =>
    set((state) => ({
      entriesBySession: new Map(state.entriesBySession).set(sessionId, next(mediaCardsOf(state, sessionId))),
    }))
  return {
    entriesBySession: new Map(),
    add: (sessionId, card) =>
      change(sessionId, (entries) => [...entries, { id: crypto.randomUUID(), card, anchorId: null }]),
    pin: (sessionId, replyId) =>
      change(sessionId, (entries) =>
        entries.map((entry) => (entry.anchorId ? entry : { ...entry, anchorId: replyId })),
      ),
    clear: (sessionId) => change(sessionId, () => NO_CARDS),
  }
})
