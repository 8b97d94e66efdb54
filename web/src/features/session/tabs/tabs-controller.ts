import { createStore } from 'zustand'
import { isCaretInTab } from '@/core/input'
import { tellDoctor } from '@/core/messages'
import { mayBeInRecord, newSessionDocument, sessionOf, useAppStore, type NamedOption } from '@/core/store'
import {
  cancelAgentRun,
  cancelDocumentRuns,
  deleteStreamContent,
  getAgentRunSnapshot,
  hasAgentRun,
  streamMarkdown,
  templateStreamKey,
} from '@/features/note'
import {
  awaitDocumentSaves,
  createNoteDocument,
  deleteNoteDocument,
  renameNoteDocument,
} from '@/features/note/documents'
import { isSessionBusy, whenCreated, withLastSavedAt } from '@/features/recording/engine'
import {
  isFinishedNote,
  isProcessingTab,
  isStreamTab,
  listTabs,
  outputTemplatesOf,
  templateIdOfTab,
  type SessionTab,
} from './session-tab'

/** A request for this note's view to regenerate it. */
export interface StreamTrigger {
  docId: string
  mode: 'manual'
}

export interface TabsState {
  activeTab: string
  tabs: SessionTab[]
  /** Stream tabs, and placeholders of notes that are being created or copied. */
  pendingTabs: SessionTab[]
  finishedStreamTabs: ReadonlySet<string>
  failedStreamTabs: ReadonlySet<string>
  /** The note that each stream tab writes, once its run has a document id. */
  streamDocIds: ReadonlyMap<string, string>
  streamTrigger: StreamTrigger | null
  /** Notes that have been active. Their views stay mounted, so that editors keep their state. */
  mountedDocIds: readonly string[]
}

export type TabsController = ReturnType<typeof createTabsController>

// Shared by all workspaces of the page.
const beingDeleted = new Set<string>()
const beingRenamed = new Set<string>()

/** The tabs of one mounted workspace. The active tab is kept in the app store, where the assistant reads it. */
export function createTabsController(sessionId: string) {
  const app = useAppStore.getState
  const notes = () => sessionOf(sessionId)?.documents ?? []
  const noteOf = (id: string | undefined) => notes().find(({ document_id }) => document_id === id)
  /** The last note. Of several with its name, the one that was open last, that is published, or that was generated. */
  function noteToOpen() {
    const last = notes().at(-1)
    const alike = notes().filter(({ document_name }) => document_name === last?.document_name)
    const openedId = sessionOf(sessionId)?.ui.last_note
    return (
      alike.find(({ document_id }) => document_id === openedId) ??
      alike.find(({ publish }) => mayBeInRecord(publish)) ??
      alike.findLast(({ document_type }) => document_type === 'custom') ??
      last
    )
  }
  const automaticTabs = (): SessionTab[] =>
    outputTemplatesOf(sessionOf(sessionId)).map(({ id, name }) => ({
      id: templateStreamKey(sessionId, id),
      label: name,
      closable: true,
    }))

  const running = automaticTabs().filter(
    ({ id }) => hasAgentRun(id) && !noteOf(getAgentRunSnapshot(id).state.document_id),
  )
  const firstNote = noteToOpen()
  const store = createStore<TabsState>(() => ({
    activeTab: firstNote?.document_id ?? 'transcript',
    tabs: listTabs(sessionOf(sessionId), running, new Map()),
    pendingTabs: running,
    finishedStreamTabs: new Set(),
    failedStreamTabs: new Set(),
    streamDocIds: new Map(),
    streamTrigger: null,
    mountedDocIds: firstNote ? [firstNote.document_id] : [],
  }))
  const state = store.getState

  let isFollowing = false
  /** False until the store holds our tab: it ignores the write while the session has no record. */
  let isInitialised = false
  let previousPhase = sessionOf(sessionId)?.phase
  let hasSeenNotes = notes().length > 0

  /** Applies a change, then brings everything that is derived from it and from the session up to date. */
  function update(change: Partial<TabsState> = {}): void {
    const next = handOver({ ...state(), ...change })
    const kept = next.mountedDocIds.filter(noteOf)
    const isNew = noteOf(next.activeTab) && !kept.includes(next.activeTab)
    store.setState({
      ...next,
      tabs: keepPlaces(listTabs(sessionOf(sessionId), next.pendingTabs, next.streamDocIds), state().tabs),
      mountedDocIds: isNew ? [...kept, next.activeTab] : kept,
    })
    // A late response for an unmounted workspace must not switch the tab of the one that replaced it.
    const session = sessionOf(sessionId)
    if (!isFollowing || !session) return
    isInitialised = true
    const selected_tab = state().activeTab
    const last_note = noteOf(selected_tab) ? selected_tab : session.ui.last_note
    // A session that is left while its notes are being made opens with the new ones
    app().setSessionV2Ui(sessionId, { selected_tab, last_note: isSessionBusy(session) ? '' : last_note })
  }

  /** A stream tab whose note is finished is replaced by the note's own tab. */
  function handOver(tabs: TabsState): TabsState {
    let next = tabs
    for (const [tabId, documentId] of tabs.streamDocIds) {
      const note = noteOf(documentId)
      if (!note || !isFinishedNote(note)) continue
      next = { ...withoutStream(next, tabId), ...(next.activeTab === tabId && { activeTab: documentId }) }
    }
    return next
  }

  /** For a change that the doctor did not make. While the caret is in a field, the open tab stays. */
  function updateByItself(change: Partial<TabsState>): void {
    const { activeTab, mountedDocIds } = state()
    const { activeTab: wanted = activeTab } = change
    if (wanted === activeTab || !isCaretInTab()) return update(change)
    // It loads in the background, so that Ask AI can write in it while the doctor types on
    update({ ...change, activeTab, mountedDocIds: [...new Set([...mountedDocIds, wanted])] })
  }

  function onSessionChange(): void {
    const session = sessionOf(sessionId)
    const change = { activeTab: (isInitialised && session?.ui.selected_tab) || state().activeTab }
    const note = hasSeenNotes ? undefined : noteToOpen()
    if (note) {
      hasSeenNotes = true
      if (change.activeTab === 'transcript') change.activeTab = note.document_id
    }
    const wasProcessing = previousPhase === 'processing'
    previousPhase = session?.phase
    if (wasProcessing && session?.phase === 'error' && isProcessingTab(change.activeTab))
      change.activeTab = 'transcript'
    updateByItself(wasProcessing && session?.phase === 'output' ? afterProcessing() : change)
  }

  function afterProcessing(): Partial<TabsState> {
    const generated = notes().filter(({ document_type }) => document_type === 'custom')
    const withStatus = (wanted: string) => generated.find(({ status }) => status === wanted)
    if (generated.length > 0)
      return { activeTab: (withStatus('success') ?? withStatus('in-progress') ?? notes()[0]!).document_id }
    const { pendingTabs } = state()
    const automatic = automaticTabs()
    const missing = automatic.filter(({ id }) => !pendingTabs.some((tab) => tab.id === id))
    return { pendingTabs: [...pendingTabs, ...missing], activeTab: automatic[0]!.id }
  }

  /** Subscribes to the session until the returned function is called. */
  function follow(): () => void {
    isFollowing = true
    onSessionChange()
    let seen = inputs()
    const unsubscribe = useAppStore.subscribe(() => {
      const [before, now] = [seen, inputs()]
      seen = now
      if (now.some((input, index) => input !== before[index])) onSessionChange()
    })
    return () => {
      isFollowing = false
      unsubscribe()
    }
  }

  /** A recording changes its session 16 times a second; only these fields concern the tabs. */
  function inputs(): unknown[] {
    const session = sessionOf(sessionId)
    const { phase, documents, session_config, ui } = session ?? {}
    return [phase, documents, session_config, ui?.selected_tab, app().templateNameById]
  }

  const setActiveTab = (tab: string | ((current: string) => string)) =>
    update({ activeTab: typeof tab === 'function' ? tab(state().activeTab) : tab })

  /** For a note that took a while to create. */
  const revealTab = (tab: string) => updateByItself({ activeTab: tab })

  const addPendingTab = (id: string, label: string) =>
    update({ pendingTabs: [...state().pendingTabs, { id, label, loading: true }] })
  const removePendingTab = (id: string) =>
    update({ pendingTabs: state().pendingTabs.filter((tab) => tab.id !== id) })

  /** Opens a stream tab. Its view starts the run. */
  function streamAgUiRun(template: NamedOption): string {
    const id = `stream:${template.id}:${Date.now()}`
    const tab = { id, label: template.name, closable: true }
    updateByItself({ pendingTabs: [...state().pendingTabs, tab], activeTab: id })
    return id
  }

  function handleStreamDocumentId(tabId: string, documentId: string): void {
    const { streamDocIds, pendingTabs } = state()
    if (streamDocIds.get(tabId) === documentId || !pendingTabs.some(({ id }) => id === tabId)) return
    update({ streamDocIds: new Map(streamDocIds).set(tabId, documentId) })
  }

  function handleStreamFinished(tabId: string, success: boolean, namedId?: string): void {
    const { pendingTabs, finishedStreamTabs, failedStreamTabs, streamDocIds } = state()
    const tab = pendingTabs.find(({ id }) => id === tabId)
    if (!tab) return
    if (!success) return update({ failedStreamTabs: new Set(failedStreamTabs).add(tabId) })
    const documentId = namedId || streamDocIds.get(tabId)
    update({
      finishedStreamTabs: new Set(finishedStreamTabs).add(tabId),
      failedStreamTabs: without(failedStreamTabs, tabId),
      ...(documentId && { streamDocIds: new Map(streamDocIds).set(tabId, documentId) }),
    })
    if (!documentId) return
    const note = noteOf(documentId)
    const content = streamMarkdown(tabId) ?? null
    if (!note)
      return app().addSessionV2Document(
        sessionId,
        withLastSavedAt([streamedNote(documentId, tab, content)])[0]!,
      )
    app().setSessionV2Document(sessionId, documentId, {
      ...(!isFinishedNote(note) && { status: 'success' }),
      ...(!note.content && content && { content }),
    })
  }

  /** Drops a stream tab with its run, and returns the id of the note that it was writing or has written. */
  function handleDeleteStream(tabId: string): string | undefined {
    const documentId = state().streamDocIds.get(tabId) ?? getAgentRunSnapshot(tabId).state.document_id
    update(withoutStream(state(), tabId))
    cancelAgentRun(tabId)
    deleteStreamContent(tabId)
    return documentId
  }

  /** Resolves to the new note's id, or null if it could not be created. */
  async function handleAddNote(): Promise<string | null> {
    const name = `Note ${notes().filter(({ document_type }) => document_type === 'notes').length + 1}`
    const pendingId = `pending-note-${Date.now()}`
    addPendingTab(pendingId, name)
    const createdId = await whenCreated(sessionId)
    const note = createdId && (await createNoteDocument(createdId, name, 'notes', { skipStoreUpdate: true }))
    removePendingTab(pendingId)
    if (!createdId || !note) return null
    // Details that were loaded meanwhile may list it already.
    if (!noteOf(note.document_id)) app().addSessionV2Document(createdId, note)
    revealTab(note.document_id)
    return note.document_id
  }

  /** Resolves to true if the note was deleted. */
  async function handleDeleteTab(tabId: string): Promise<boolean> {
    const documentId = isStreamTab(tabId) ? handleDeleteStream(tabId) : tabId
    if (documentId && beingDeleted.has(documentId)) return false
    if ([tabId, documentId].includes(state().activeTab)) {
      const other = notes().findLast((note) => note.document_id !== documentId && isFinishedNote(note))
      setActiveTab(other?.document_id ?? 'transcript')
    }
    if (!documentId) return true
    // A run that is left behind would save the note again, and bring its tab back at the next visit.
    cancelDocumentRuns(documentId)
    const note = noteOf(documentId)
    const isDeleted = await once(beingDeleted, documentId, () => deleteNoteDocument(sessionId, documentId))
    // The note may still be in the patient's record, and the doctor was told that it is deleted
    if (!isDeleted && note)
      tellDoctor({
        sessionId,
        text: `“${note.document_name}” could not be deleted. Please try again.`,
        needsDoctor: true,
      })
    if (!isDeleted) return false
    // The deletion cuts off the save of what was typed last, which would count as unsaved for ever
    await awaitDocumentSaves(documentId)
    app().setDocSaveStatus(sessionId, tabId, 'idle')
    return true
  }

  async function handleRenameTab(tabId: string, name: string): Promise<void> {
    const documentId = isStreamTab(tabId) ? state().streamDocIds.get(tabId) : tabId
    if (!documentId) return
    const isRenamed = await once(beingRenamed, documentId, () =>
      renameNoteDocument(sessionId, documentId, name),
    )
    // The note of a stream tab may not be in the store yet; it then takes its name from the tab.
    if (isRenamed && isStreamTab(tabId))
      update({
        pendingTabs: state().pendingTabs.map((tab) => (tab.id === tabId ? { ...tab, label: name } : tab)),
      })
  }

  return {
    store,
    follow,
    setActiveTab,
    revealTab,
    addPendingTab,
    removePendingTab,
    streamAgUiRun,
    handleStreamDocumentId,
    handleStreamFinished,
    handleAddNote,
    handleDeleteTab,
    handleRenameTab,
    requestManualStream: (docId: string) => store.setState({ streamTrigger: { docId, mode: 'manual' } }),
    clearStreamTrigger: () => store.setState({ streamTrigger: null }),
  }
}

async function once(inFlight: Set<string>, id: string, request: () => Promise<boolean>): Promise<boolean> {
  if (inFlight.has(id)) return false
  inFlight.add(id)
  return request().finally(() => inFlight.delete(id))
}

/** The service may list the notes in another order, and tabs that change places would get each other's click. */
function keepPlaces(tabs: SessionTab[], shown: SessionTab[]): SessionTab[] {
  const byId = new Map(tabs.map((tab) => [tab.id, tab]))
  const kept = shown.flatMap(({ id }) => byId.get(id) ?? [])
  const keptIds = new Set(kept.map(({ id }) => id))
  return tabs.map((tab) => (keptIds.has(tab.id) ? kept.shift()! : tab))
}

const without = (ids: ReadonlySet<string>, id: string) => new Set([...ids].filter((other) => other !== id))

const withoutStream = (tabs: TabsState, tabId: string): TabsState => ({
  ...tabs,
  pendingTabs: tabs.pendingTabs.filter(({ id }) => id !== tabId),
  finishedStreamTabs: without(tabs.finishedStreamTabs, tabId),
  failedStreamTabs: without(tabs.failedStreamTabs, tabId),
  streamDocIds: new Map([...tabs.streamDocIds].filter(([id]) => id !== tabId)),
})

const streamedNote = (document_id: string, tab: SessionTab, content: string | null) =>
  newSessionDocument({
    document_id,
    template_id: templateIdOfTab(tab.id),
    document_name: tab.label || 'Note',
    document_type: 'custom',
    content,
  })
