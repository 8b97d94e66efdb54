import { isRecord } from '@common/is-record.ts'
import { fieldText, recordOf, recordsOf, textsOf, type OutsideRecord } from '@common/outside-data.ts'
import type { SessionPhase } from '@/core/enums'
import { getStorage } from '@/core/platform'
import { keepAfterSignOut, withAuthRetry } from '@/core/request'
import {
  changeSession,
  isOnlyAnotherSessionOnScreen,
  latestPublishState,
  sessionOf,
  useAppStore,
  type SessionContent,
  type SessionDocument,
} from '@/core/store'
import { INPUT_LANGUAGES } from '@/core/user-config'
import { refreshPatientBriefly, toSessionPatient } from '@/features/patient'
import { withLastSavedAt } from './last-saved'
import { fieldsBeingSaved, withLaterChanges } from './later-changes'
import { warnIfForAnother } from './patient-warning'
import { isNotEnded, isSessionBusy } from '../recording-phase'
import { scribeService } from '../scribe-service'
import { splitSessionDocuments } from './session-documents'

/** The service's response. Only the fields that callers read are named. */
interface SessionDetails extends OutsideRecord {
  user_status: string
  /** "processed" once the notes are ready. */
  status: string
}

/** Null if the response can't be used: without the list of its notes, a finished session would get new ones. */
function toSessionDetails(data: unknown): SessionDetails | null {
  if (!isRecord(data)) return null
  const user_status = fieldText(data['user_status'])
  if (!Array.isArray(data['documents']) && user_status === 'commit') return null
  return { ...data, user_status, status: fieldText(data['status']) }
}

const RECENT_MS = 5000
const loadedAt = new Map<string, number>()

/** Whether the session's details were just loaded and need not be fetched again. */
export const isRecentlyLoaded = (sessionId: string) =>
  performance.now() - (loadedAt.get(sessionId) ?? -Infinity) < RECENT_MS

/** Loads a session's details into the store. Returns their status, or null when they can't be loaded. */
export async function loadSessionDetails(sessionId: string, phase?: SessionPhase): Promise<string | null> {
  return (await readSessionDetails(sessionId, phase))?.status ?? null
}

/** Like `loadSessionDetails`, but returns the details, so a missing status can be told from a failed read. */
export async function readSessionDetails(
  sessionId: string,
  phase?: SessionPhase,
): Promise<SessionDetails | null> {
  const asked = sessionOf(sessionId)
  const unsaved = fieldsBeingSaved(sessionId)
  const response = await withAuthRetry(
    () => scribeService.getSessionDetails(sessionId, true, 'v2'),
    'get session details',
  )
  const details = response.ok ? toSessionDetails(response.data) : null
  const wasDiscarded = asked !== undefined && !sessionOf(sessionId)
  if (!details || wasDiscarded) return null
  useAppStore.getState().setSessionV2Content(sessionId, (known) => ({
    ...known,
    ...withLaterChanges(contentOf(details, asked, known), asked, known, unsaved),
    phase: phase ?? phaseAfterLoad(details, known),
  }))
  loadedAt.set(sessionId, performance.now())
  return details
}

/**
 * Call before a note goes to its patient: another computer may have replaced the patient or corrected their details.
 * Never throws.
 */
export async function refreshSessionPatient(sessionId: string): Promise<void> {
  const asked = sessionOf(sessionId)?.patient_details
  const [response] = await Promise.all([
    withAuthRetry(() => scribeService.getSessionDetails(sessionId, false, 'v2'), 'get session patient').catch(
      () => null,
    ),
    asked?.oid && refreshPatientBriefly(asked.oid),
  ])
  const session = sessionOf(sessionId)
  if (!response?.ok || !isRecord(response.data) || !session) return
  // What the doctor has just chosen here is newer
  if (session.ui.is_patient_changing || session.patient_details !== asked) return
  const { patient_details, additional_data } = response.data
  const patient = toSessionPatient(patient_details)
  if (patient?.oid !== asked?.oid)
    changeSession(sessionId, { patient_details: patient, additional_data: recordOf(additional_data) })
}

/** Reads the session on screen again. The doctor is told if another computer has given it to another patient. */
export async function readForPage(sessionId: string): Promise<void> {
  const before = sessionOf(sessionId)
  const details = await readSessionDetails(sessionId)
  if (!isOnlyAnotherSessionOnScreen(sessionId))
    warnIfForAnother(sessionId, before, toSessionPatient(details?.['patient_details']))
}

let correctPublishStates = (documents: SessionDocument[]) => documents

/** The service still reports notes as published that it should have withdrawn. `note` knows which. */
export function provideCorrectPublishStates(correct: typeof correctPublishStates): void {
  correctPublishStates = correct
}

/** The response must not mark a running recording as finished, nor one whose audio could not be sent. */
function phaseAfterLoad(details: SessionDetails, known: SessionContent): SessionPhase {
  if (isSessionBusy(known) || (known.phase === 'error' && isNotEnded(details.user_status))) return known.phase
  return details.user_status === 'init' ? 'idle' : 'output'
}

function contentOf(details: SessionDetails, asked: SessionContent | undefined, known: SessionContent) {
  const { context, transcript, documents } = splitSessionDocuments(details['documents'])
  const withLocalState = localStateMerger(asked, known)
  const quality = fieldText(recordOf(details['audio_matrix'])['quality'])
  return {
    patient_details: toSessionPatient(details['patient_details']),
    audio_matrix: quality ? { quality } : null,
    created_at: fieldText(details['created_at']),
    expires_at: fieldText(details['expires_at']),
    upload_url: (details['upload_url'] ?? {}) as SessionContent['upload_url'],
    additional_data: recordOf(details['additional_data']),
    conversation_id: fieldText(details['conversation_id']) || null,
    session_config: configOf(details, documents),
    session_context: recordOf(details['context']),
    user_status: details.user_status,
    context: context.map(withLocalState),
    transcript: transcript.map(withLocalState),
    documents: correctPublishStates(withLastSavedAt(documents)).map(withLocalState),
  }
}

function configOf(details: SessionDetails, documents: SessionDocument[]): SessionContent['session_config'] {
  // The page's first session is loaded before the languages that the service offers are known.
  const languages = [...useAppStore.getState().appConfig.supported_languages, ...INPUT_LANGUAGES]
  const languageName = (id: string) => languages.find((language) => language.id === id)?.name ?? id
  const templateName = (id: string) =>
    documents.find((document) => document.template_id === id)?.document_name ?? ''
  const templateIds = recordsOf(recordOf(details['request_templates'])['visual']).map(({ template_id }) =>
    fieldText(template_id),
  )
  return {
    input_languages: textsOf(details['input_language']).map((id) => ({ id, name: languageName(id) })),
    output_format_template: templateIds.filter(Boolean).map((id) => ({ id, name: templateName(id) })),
    consultation_mode: fieldText(details['consultation_mode']),
    model_type: fieldText(details['model_type']),
  }
}

/** The details list documents without their content, and sometimes without their publishing state. */
function localStateMerger(asked: SessionContent | undefined, session: SessionContent) {
  const [before, known] = [documentsById(asked), documentsById(session)]
  return (document: SessionDocument): SessionDocument => {
    const old = known.get(document.document_id)
    if (!old) return document
    const wasChangedMeanwhile = old.publish !== before.get(document.document_id)?.publish
    return {
      ...document,
      content: document.content ?? old.content,
      publish: wasChangedMeanwhile ? old.publish : latestPublishState(document.publish, old.publish),
      publish_document_type:
        document.publish_document_type === undefined
          ? old.publish_document_type
          : document.publish_document_type,
    }
  }
}

const documentsById = (session: SessionContent | undefined) =>
  new Map(
    [...(session?.context ?? []), ...(session?.transcript ?? []), ...(session?.documents ?? [])].map(
      (document) => [document.document_id, document],
    ),
  )

const CREATED_KEY = 'nalvoscribe.created_session'
// Otherwise the next sign-in would take the doctor's own waiting session for another computer's
keepAfterSignOut(CREATED_KEY)

/** Call for each session that this computer creates. */
export const rememberCreated = (sessionId: string) => getStorage().local.set(CREATED_KEY, sessionId)

/**
 * The doctor's newest session; null when there is none or the request fails, or when another computer has created it
 * and not ended it. What the doctor did in it here would change that computer's recording.
 */
export async function getLatestSessionId(): Promise<string | null> {
  try {
    const { ok, data } = await withAuthRetry(
      () => scribeService.getSessionHistory({ txn_count: 1 }),
      'get latest session',
    )
    const latest = ok ? data?.[0] : null
    const isInUseElsewhere =
      isNotEnded(latest?.user_status) && latest?.txn_id !== getStorage().local.get(CREATED_KEY)
    return (!isInUseElsewhere && latest?.txn_id) || null
  } catch {
    return null
  }
}
