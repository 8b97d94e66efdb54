/**
 * The past session and the attachment that a session's context points to. The store's `session_context` is
 * their only state: a change is written there first, and rolled back if the service rejects it.
 */
import { useMemo } from 'react'
import { errorText } from '@common/error-text.ts'
import { serialByKey } from '@common/serial-queue.ts'
import { toEpochSeconds } from '@common/service-time.ts'
import { tellDoctor } from '@/core/messages'
import { keepPageDuring, withAuthRetry } from '@/core/request'
import { changeSession, sessionOf, useAppStore, useSession } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { contextLinkChanges, keepWhileSaving, scribeService } from '@/features/recording/engine'
import { withPatientLocked } from '../patient-lock'
import type { SessionHistoryEntry } from '../patient-sessions'

export interface ContextAttachment {
  documentId: string
  name: string
  /** Only for a visit. */
  visitId?: string | undefined
  /** Whose record it is, or empty. The session's patient if absent. */
  patientOid?: string
}

export type AttachOutcome =
  | { outcome: 'attached' | 'already_attached' }
  | { outcome: 'failed'; message: string }

interface SessionContext {
  past_sessions?: { session_id: string; date_epoch?: number }[]
  attachments?: { id: string }[]
  visits?: { visit_id: string }[]
}

/** The service keeps only ids, so a name is known only for what was attached on this page. */
const attachmentNames = new Map<string, string>()

const contextOf = (sessionId: string): SessionContext => sessionOf(sessionId)?.session_context ?? {}

function attachmentOf({ visits, attachments }: SessionContext): ContextAttachment | null {
  const visitId = visits?.[0]?.visit_id
  if (visitId) return { documentId: visitId, visitId, name: attachmentNames.get(visitId) ?? 'Visit' }
  const documentId = attachments?.[0]?.id
  return documentId ? { documentId, name: attachmentNames.get(documentId) ?? 'Attachment' } : null
}

export function useSessionContextLinks(sessionId: string) {
  const context: SessionContext | undefined = useSession(sessionId, (session) => session?.session_context)
  return useMemo(
    () => ({
      linkedSessions: (context?.past_sessions ?? []).map(
        ({ session_id, date_epoch }): SessionHistoryEntry => ({
          txn_id: session_id,
          created_at: date_epoch ? new Date(date_epoch * 1000).toISOString() : '',
        }),
      ),
      attachedDocument: attachmentOf(context ?? {}),
    }),
    [context],
  )
}

/**
 * Writes a change to the store. Returns a rollback function, which leaves a newer change to the same fields
 * alone.
 */
function writeContext(sessionId: string, change: SessionContext): () => void {
  const fields = Object.keys(change) as (keyof SessionContext)[]
  const before = contextOf(sessionId)
  const write = (next: SessionContext) =>
    changeSession(sessionId, { session_context: { ...contextOf(sessionId), ...next } })
  write(change)
  return () => {
    if (fields.every((field) => contextOf(sessionId)[field] === change[field]))
      write(Object.fromEntries(fields.map((field) => [field, before[field] ?? []])))
  }
}

interface Refusal {
  status_code?: number | undefined
  error_code?: string | undefined
  message?: string | undefined
}

/** Resolves to null when the service accepted the change. */
async function send(
  action: 'add' | 'remove',
  txn_id: string,
  context: object,
  label: string,
): Promise<Refusal | null> {
  const request = action === 'add' ? scribeService.addSessionContext : scribeService.removeSessionContext
  try {
    const response = await withAuthRetry(() => request({ txn_id, context }), label)
    return response.ok ? null : response
  } catch (error) {
    return { error_code: errorText(error) }
  }
}

/** A removal must not overtake the link that it removes, and the second of two quick choices replaces the first. */
const inOrder = serialByKey()

/** Holds the patient lock, the generation of notes, and a quit. */
function changeLinks<T>(sessionId: string, change: () => Promise<T>): Promise<T | null> {
  const done = keepPageDuring(() =>
    withPatientLocked(sessionId, () =>
      keepWhileSaving(sessionId, 'session_context', () => inOrder(sessionId, change)),
    ),
  )
  contextLinkChanges.add(done)
  return done.finally(() => contextLinkChanges.delete(done))
}

const LINK_FAILED = 'Failed to link session. Please try again.'

/** False if that session is linked already. */
export async function handleReplaceLinkedSession(
  sessionId: string,
  entry: SessionHistoryEntry,
): Promise<boolean> {
  const isNew = await changeLinks(sessionId, () => replaceLinkedSession(sessionId, entry))
  if (isNew === null) tellDoctor({ sessionId, text: LINK_FAILED })
  return isNew ?? true
}

async function replaceLinkedSession(sessionId: string, entry: SessionHistoryEntry): Promise<boolean> {
  const linked = (contextOf(sessionId).past_sessions ?? []).map(({ session_id }) => session_id)
  if (linked.includes(entry.txn_id)) return false
  const date_epoch = Math.floor(toEpochSeconds(entry.created_at) ?? 0)
  const past_sessions = [{ session_id: entry.txn_id, date_epoch }]
  const undo = writeContext(sessionId, { past_sessions })

  if (
    linked.length > 0 &&
    (await send('remove', sessionId, { past_sessions: linked }, 'remove session context'))
  )
    undo()
  else if (!(await send('add', sessionId, { past_sessions: [entry.txn_id] }, 'add session context')))
    return true
  // The service has already removed the previous link, so the rollback must not restore it.
  else if (contextOf(sessionId).past_sessions === past_sessions)
    writeContext(sessionId, { past_sessions: [] })
  tellDoctor({ sessionId, text: LINK_FAILED })
  return true
}

/**
 * Gives a session the links of another one, unless the doctor has chosen another patient for it since. False if one of
 * them failed.
 */
export async function copyContextLinks(from: string, to: string): Promise<boolean> {
  const patientOf = (id: string) => sessionOf(id)?.patient_details?.oid
  const patient = patientOf(from)
  const [linked] = contextOf(from).past_sessions ?? []
  const attached = attachmentOf(contextOf(from))
  if (linked && patientOf(to) === patient) {
    const created_at = linked.date_epoch ? new Date(linked.date_epoch * 1000).toISOString() : ''
    await handleReplaceLinkedSession(to, { txn_id: linked.session_id, created_at })
    if (!contextOf(to).past_sessions?.length) return false
  }
  return (
    !attached ||
    patientOf(to) !== patient ||
    (await handleReplaceAttachment(to, attached)).outcome !== 'failed'
  )
}

export async function handleRemoveLinkedSession(sessionId: string, txnId: string): Promise<void> {
  await changeLinks(sessionId, () => removeLinkedSession(sessionId, txnId))
}

async function removeLinkedSession(sessionId: string, txnId: string): Promise<void> {
  const others = (contextOf(sessionId).past_sessions ?? []).filter(({ session_id }) => session_id !== txnId)
  const undo = writeContext(sessionId, { past_sessions: others })
  if (!(await send('remove', sessionId, { past_sessions: [txnId] }, 'remove session context'))) return
  undo()
  tellDoctor({ sessionId, text: 'Failed to unlink session. Please try again.' })
}

const ADD_FAILED = "Couldn't add to context. Please try again."
/** Of the message that a file is missing. */
export const fileToastId = (sessionId: string) => `context-file-${sessionId}`

const ATTACHMENT_ACTIONS = {
  add: {
    failureEvent: 'attach_to_context_failed',
    messagePrefix: 'Failed to add session context,',
    fallback: ADD_FAILED,
  },
  remove: {
    failureEvent: 'remove_attachment_from_context_failed',
    messagePrefix: 'Failed to remove session context,',
    fallback: "Couldn't remove from context. Please try again.",
  },
}

/** Resolves to the error text to show, or null. */
async function changeAttachment(
  action: 'add' | 'remove',
  sessionId: string,
  item: ContextAttachment,
): Promise<string | null> {
  const { documentId: id, visitId: visit_id } = item
  const patient_oid = item.patientOid ?? sessionOf(sessionId)?.patient_details?.oid
  const added = visit_id ? { visits: [{ visit_id }] } : { attachments: [{ id }] }
  attachmentNames.set(visit_id ?? id, item.name)
  const undo = writeContext(sessionId, { visits: [], attachments: [], ...(action === 'add' && added) })

  const body = visit_id ? added : { attachments: [{ id, ...(patient_oid && { patient_oid }) }] }
  const refusal = await send(action, sessionId, body, `${action} attachment context`)
  if (!refusal) return null
  const { failureEvent, messagePrefix, fallback } = ATTACHMENT_ACTIONS[action]
  const { status_code, error_code, message } = refusal
  telemetry.log({
    name: failureEvent,
    properties: { session_id: sessionId, document_id: id, visit_id, status_code, error_code },
  })
  undo()
  // From 500 on, it may be a gateway's error page
  return (status_code && status_code < 500 && message?.replace(messagePrefix, '').trim()) || fallback
}

/** Resolves to the error text to show, or null. */
export const handleRemoveAttachment = (sessionId: string) =>
  changeLinks(sessionId, () => removeAttachment(sessionId))

async function removeAttachment(sessionId: string): Promise<string | null> {
  const attached = attachmentOf(contextOf(sessionId))
  return attached && changeAttachment('remove', sessionId, attached)
}

const latestChoices = new Map<string, object>()

/**
 * For a file that has to be uploaded first. The returned function tells whether it is still the doctor's latest choice: a
 * slow upload must not replace what was attached since.
 */
export function chooseAttachment(sessionId: string): () => boolean {
  const choice = {}
  latestChoices.set(sessionId, choice)
  return () => latestChoices.get(sessionId) === choice
}

export async function handleReplaceAttachment(
  sessionId: string,
  item: ContextAttachment,
): Promise<AttachOutcome> {
  chooseAttachment(sessionId)
  const outcome = await changeLinks(sessionId, () => replaceAttachment(sessionId, item))
  return outcome ?? { outcome: 'failed', message: ATTACHMENT_ACTIONS.add.fallback }
}

async function replaceAttachment(sessionId: string, item: ContextAttachment): Promise<AttachOutcome> {
  if (attachmentOf(contextOf(sessionId))?.documentId === (item.visitId ?? item.documentId))
    return { outcome: 'already_attached' }
  const message = (await removeAttachment(sessionId)) ?? (await changeAttachment('add', sessionId, item))
  return message ? { outcome: 'failed', message } : { outcome: 'attached' }
}

/** The Records tab's action: opens the Session Context tab, attaches the record and reports the outcome. */
export async function attachRecordToContext(sessionId: string, item: ContextAttachment): Promise<void> {
  const ids = { session_id: sessionId, document_id: item.documentId }
  telemetry.log({ name: 'attach_record_to_context_clicked', properties: { ...ids, visit_id: item.visitId } })
  useAppStore.getState().setSessionV2Ui(sessionId, { selected_tab: 'context' })
  const earlier = attachmentOf(contextOf(sessionId))
  const result = await handleReplaceAttachment(sessionId, item)
  if (result.outcome === 'failed') return tellDoctor({ sessionId, text: result.message })
  // The notes use only one attachment
  const replaced = earlier ? ', in place of the earlier attachment' : ''
  if (result.outcome === 'attached')
    return tellDoctor({ sessionId, kind: 'success', text: `Added to context${replaced}` })
  telemetry.log({
    name: 'attach_record_to_context_blocked',
    properties: { ...ids, reason: 'already_attached' },
  })
  tellDoctor({ sessionId, kind: 'info', text: 'Already in context' })
}
