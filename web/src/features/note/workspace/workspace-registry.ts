import type { NamedOption } from '@/core/store'

/** What the assistant may do in the workspace that shows a session. */
export interface WorkspaceHandle {
  /** Opens a tab that generates a note from the template, and returns the tab's id. */
  streamTemplate(template: NamedOption): string
  /** Resolves to the new note's id, or null if it could not be created. */
  addBlankNote(): Promise<string | null>
}

const workspaceRegistry = new Map<string, WorkspaceHandle>()

/** Undefined while the session is not on screen. */
export const getWorkspaceHandle = (sessionId: string) => workspaceRegistry.get(sessionId)

/** Returns the function that unregisters it. A newer workspace of the same session keeps its entry. */
export function registerWorkspace(sessionId: string, handle: WorkspaceHandle): () => void {
  workspaceRegistry.set(sessionId, handle)
  return () => {
    if (workspaceRegistry.get(sessionId) === handle) workspaceRegistry.delete(sessionId)
  }
}
