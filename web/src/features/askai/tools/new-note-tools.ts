/*
 * Adds a note to a session that is open on screen, either blank or generated from a template. Both
 * tools check the session's state first, then ask the workspace for the new tab, and log each
 * stage. A refusal goes through `blockToolCall` with an error that tells the agent what to say.
 * Generation runs on after the tool has answered: the tool waits only until the run has started,
 * failed or taken too long, and reports what the run's snapshot shows then.
 */
import { sessionOf } from '@/core/store'
import { logAskAiEvent } from '@/core/telemetry'
import type { ClientToolContext } from '@/features/agent'
import {
  getAgentRunSnapshot,
  getWorkspaceHandle,
  hasAgentRun,
  hasSuccessfulTranscript,
  subscribeAgentRun,
} from '@/features/note'
import { NoteToolError } from '../suggestions'
import { blockedBy, blockToolCall } from './block-tool-call'
import { noteNameOf } from './session-lookups'
import { resolveTemplate, type TemplateIdInput } from './template-tools'

/**
 * After this the tool answers "generating", even if the run is still connecting.
 */
const RUN_START_LIMIT_MS = 8000

const EDITS_NOTICE =
  'The new note is written from the transcript, without what was changed in other notes, such as a corrected dose. Tell the doctor so, and offer to suggest those changes in it once it is written.'

/**
 * The code after each `blockToolCall` counts on it not returning: here, the callers use the handle
 * without a null check.
 */
function requireWorkspace(tool: string, sessionId: string) {
  const error = new NoteToolError(
    'tabs_unavailable',
    'The session is not open on screen, so no tab can be added.',
  )
  return getWorkspaceHandle(sessionId) ?? blockToolCall(tool, sessionId, 'tabs_unavailable', error)
}

export async function createBlankNote(sessionId: string) {
  const tool = 'create_blank_note'
  logAskAiEvent('create_blank_note_requested', sessionId)
  const phase = sessionOf(sessionId)?.phase
  // A session that is not found has no phase and passes; the workspace check then decides.
  if (phase === 'processing' || phase === 'error') {
    const message = 'Notes cannot be added right now. Ask the doctor to wait until processing is done.'
    blockToolCall(tool, sessionId, 'session_busy', new NoteToolError('session_not_ready', message, { phase }))
  }
  // The `catch` covers only a rejected `addBlankNote`. A missing workspace fails earlier and keeps
  // its own error.
  const document_id = await requireWorkspace(tool, sessionId)
    .addBlankNote()
    .catch(() => null)
  if (!document_id) {
    const message = 'The note could not be created. Ask the doctor to try again.'
    blockToolCall(tool, sessionId, 'create_failed', new NoteToolError('create_failed', message))
  }
  logAskAiEvent('create_blank_note_created', sessionId, { document_id })
  return { document_id, name: noteNameOf(sessionId, document_id) }
}

export async function createNoteFromTemplate(
  sessionId: string,
  { template_id }: TemplateIdInput,
  { progress, signal }: ClientToolContext,
) {
  const tool = 'create_note'
  logAskAiEvent('create_note_requested', sessionId, { template_id })
  // For a session that is not found, `user_status` is undefined, so the next check stops the call.
  const { phase, user_status, transcript } = sessionOf(sessionId) ?? {}
  if (user_status !== 'commit') {
    const message = 'The visit has not ended yet. Ask the doctor to end the visit first, then try again.'
    const error = new NoteToolError('session_not_ready', message, { phase, user_status })
    blockToolCall(tool, sessionId, 'not_committed', error)
  }
  if (!hasSuccessfulTranscript(transcript)) {
    const error = new NoteToolError('no_transcript', 'This visit has no transcript to generate a note from.')
    blockToolCall(tool, sessionId, 'no_transcript', error)
  }
  const template = await resolveTemplate(template_id).catch(blockedBy(tool, sessionId))
  // The call may have been aborted while the template was looked up, and no tab should open then.
  signal.throwIfAborted()
  const stream_id = requireWorkspace(tool, sessionId).streamTemplate(template)
  logAskAiEvent('create_note_started', sessionId, { template_id, stream_id })
  progress({ message: `Generating ${template.name}…` })

  // Does not reject, so the snapshot below must be read whichever way the wait ended.
  await waitForRunStart(stream_id, signal)
  const run = getAgentRunSnapshot(stream_id)
  if (run.phase === 'error') {
    logAskAiEvent('create_note_failed', sessionId, { template_id, stream_id, error: run.error })
    throw new NoteToolError('generation_failed', run.error || 'The note could not be generated.')
  }
  // Anything but a finished run counts as generating, also after a timeout. `document_id` is null
  // while the run has none.
  const status = run.phase === 'finished' ? 'ready' : 'generating'
  return { status, stream_id, template, document_id: run.state.document_id || null, notice: EDITS_NOTICE }
}

/**
 * A run that is still connecting counts as started once it has a document id. A failed run counts
 * too, so an error ends the wait at once instead of using up the time limit.
 */
function isRunStarted(streamKey: string): boolean {
  const { phase, state } = getAgentRunSnapshot(streamKey)
  return hasAgentRun(streamKey) && (phase !== 'connecting' || !!state.document_id)
}

/** Also ends on timeout and on abort. */
function waitForRunStart(streamKey: string, signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    // Checked before subscribing, as a run that has already started might send no further update.
    if (signal.aborted || isRunStarted(streamKey)) return resolve()
    const timer = setTimeout(end, RUN_START_LIMIT_MS)
    const unsubscribe = subscribeAgentRun(streamKey, () => isRunStarted(streamKey) && end())
    signal.addEventListener('abort', end)
    // Whichever of timer, run or abort comes first removes the other two, so no listener outlives
    // the wait.
    function end() {
      clearTimeout(timer)
      unsubscribe()
      signal.removeEventListener('abort', end)
      resolve()
    }
  })
}
