/** The parts of the session screen that the idle new-session page does not need for its first paint. */
import { onDemand, SessionBodySkeleton } from '@/core/ui'

/**
 * Passed to the parts that fill the body of the screen. The panels, the dialogs, the footer and
 * the header's parts are given no placeholder.
 */
const skeleton = <SessionBodySkeleton />

/**
 * The literal path in import() lets the bundler split the module off. The two tab views name the
 * same module, which is loaded and evaluated once for both.
 */
export const StreamTabView = onDemand(
  async () => (await import('./workspace/tab-views')).StreamTabView,
  skeleton,
)
export const DocumentTabView = onDemand(
  async () => (await import('./workspace/tab-views')).DocumentTabView,
  skeleton,
)
export const SessionErrorPanel = onDemand(
  async () => (await import('./workspace/session-panels')).SessionErrorPanel,
)
export const ProcessingPanel = onDemand(
  async () => (await import('./workspace/session-panels')).ProcessingPanel,
)
export const TranscriptReader = onDemand(
  async () => (await import('./transcript/transcript-reader')).TranscriptReader,
  skeleton,
)
export const SessionContextTab = onDemand(
  async () => (await import('./context/session-context-tab')).SessionContextTab,
  skeleton,
)
export const RecordsTab = onDemand(async () => (await import('./records/records-tab')).RecordsTab, skeleton)
export const WorkspaceFooter = onDemand(
  async () => (await import('./footer/workspace-footer')).WorkspaceFooter,
)
export const SessionAudio = onDemand(async () => (await import('./header/session-audio')).SessionAudio)
export const AddNoteMenu = onDemand(async () => (await import('./add-note/add-note-menu')).AddNoteMenu)
export const EditDetailsDialog = onDemand(
  async () => (await import('./dialogs/edit-details-dialog')).EditDetailsDialog,
)
export const UploadDialog = onDemand(async () => (await import('./dialogs/upload-dialog')).UploadDialog)
export const CreateSessionFailedDialog = onDemand(
  async () => (await import('./dialogs/create-session-failed-dialog')).CreateSessionFailedDialog,
)

/**
 * Repeats the exports above by hand. A part that is missing here is not preloaded, so its code is
 * fetched only when it is needed.
 */
const PARTS = [
  SessionErrorPanel,
  ProcessingPanel,
  CreateSessionFailedDialog,
  TranscriptReader,
  SessionAudio,
  AddNoteMenu,
  EditDetailsDialog,
  UploadDialog,
  StreamTabView,
  DocumentTabView,
  SessionContextTab,
  RecordsTab,
  WorkspaceFooter,
]

/** Loads them after the first paint, so that no click waits for code. Returns the function that cancels this. */
export function preloadWhenIdle(): () => void {
  // The timeout makes the browser run this after about two seconds even if it is never idle. Where
  // requestIdleCallback doesn't exist, nothing is preloaded and request stays undefined.
  const request = window.requestIdleCallback?.(() => PARTS.forEach((part) => part.preload()), {
    timeout: 2000,
  })
  // Cancels only a callback that hasn't run yet; imports that have already begun carry on.
  return () => window.cancelIdleCallback?.(request)
}
