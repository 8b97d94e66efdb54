import { canonicalJson } from '@common/canonical-json.ts'
import { Listeners } from '@common/listeners.ts'
import { randomSessionId } from '@common/session-id.ts'
import { GENERIC_ERROR, NO_INTERNET } from '@/core/app-constants'
import { getFlavour } from '@/core/platform'
import { withAuthRetry } from '@/core/request'
import {
  changeSession,
  recordingSessionId,
  sessionOf,
  useAppStore,
  type PendingQueueHandoff,
  type SessionConfig,
  type SessionError,
  type SessionPatient,
} from '@/core/store'
import { setTelemetrySession, telemetry } from '@/core/telemetry'
import { refreshPatientByOid } from '@/features/patient'
import { tellNotStarted } from '../starting/not-started'
import { linkSessionToAppointment, markContextSynced } from '../appointment/appointment-scribe-sessions'
import { setSessionError } from './session-error'
import { endOtherRecordings } from '../ending/end-recording'
import { isPartnerAgentSource, seedPartnerContext } from './partner-summary'
import { releaseUnrecordedAppointment } from '../appointment/release-appointment'
import { saveConversation } from './save-conversation'
import { scribeService } from '../scribe-service'
import { rememberCreated } from './session-loader'
import { collectSystemInfo } from './system-info'

interface NewSession {
  encounter_id?: string | undefined
  patient_details?: SessionPatient | null | undefined
  /** "single" for a recording that is uploaded as one file. */
  upload_type?: 'chunked' | 'single' | undefined
  /** By default the doctor's preferences. */
  session_config?: SessionConfig | null | undefined
  /** Creates a session even if there is a recording session already. */
  force?: boolean | undefined
  /** The unused session whose place the new one takes. */
  replacedId?: string | undefined
  /** The chat with the assistant that goes on in it. */
  conversation_id?: string | null | undefined
  /** Also called if the service refuses at first and the doctor tries again. */
  onCreated?: ((sessionId: string) => void) | undefined
  /** Returns the session to go on with if the service refuses, or null. */
  onRefused?: (() => string | null) | undefined
  /** The caller records it at once. If the service refuses, the doctor is warned, and their next try records. */
  willRecord?: boolean | undefined
}

/** Emits when a session has got another id: the service's, or that of a new session in the place of an unused one. */
export const sessionReplaced = new Listeners<[sessionId: string]>()

const firstIds = new Map<string, string>()

/** The id under which what the doctor has begun to enter for the session is kept. */
export const firstIdOf = (sessionId: string) => firstIds.get(sessionId) ?? sessionId

function changeId(from: string, to: string): void {
  if (from === to) return
  firstIds.set(to, firstIdOf(from))
  sessionReplaced.emit(to)
}

type CreatedSession = Extract<
  Awaited<ReturnType<typeof scribeService.createSession>>,
  { success: true }
>['data']

let pending: Promise<string | null> | null = null
const pendingCreation = () => pending

interface Creation {
  localId: string
  /** The queue's patient that it is for. */
  handoff: PendingQueueHandoff | null
  /** What a retry takes over. */
  request: Pick<NewSession, 'encounter_id' | 'session_config' | 'onCreated' | 'willRecord'>
  /** The doctor's preferences at that time. */
  preferred: SessionConfig
}
let latest: Creation | null = null
/** Was refused, and is about to be tried again. */
let dropped: Creation | null = null

/**
 * Creates the session for the next recording and returns its id; null on failure, with the error in the
 * store. Concurrent callers share one request, except that a patient from the queue always gets their own
 * session, and so does whoever comes after them.
 */
export async function createSession(request: NewSession = {}): Promise<string | null> {
  const { pendingQueueHandoff, setPendingQueueHandoff } = useAppStore.getState()
  if (pending) {
    const isForNextPatient = latest?.handoff && (request.force || !recordingSessionId())
    if (!pendingQueueHandoff && !isForNextPatient) return pending
    await pending
    // A patient selected after this one gets a separate call; don't take their appointment.
    const waiting = useAppStore.getState().pendingQueueHandoff
    if (waiting && waiting !== pendingQueueHandoff) return null
    const fasterCaller = pendingCreation()
    if (fasterCaller !== null) return fasterCaller
  } else if (recordingSessionId() && !request.force) {
    setPendingQueueHandoff(null)
    return recordingSessionId()
  }
  const creation = create(request)
    .then((created) => created ?? request.onRefused?.() ?? warnIfNotStarted())
    .finally(() => {
      if (pending === creation) pending = null
    })
  pending = creation
  return creation
}

export const isBeingCreated = (sessionId: string) => pending !== null && !sessionOf(sessionId)?.created_at

/**
 * Resolves to the session's id once the server has created it, since a doctor may press start earlier. On failure, to the
 * session whose place it should have taken if that can still be used, or else to null.
 */
export async function whenCreated(sessionId: string): Promise<string | null> {
  return isBeingCreated(sessionId) ? pending : sessionId
}

/**
 * Drops the current session, which the service refused to create. The new-session page then creates another, for the
 * same patient and appointment, with the settings that the doctor chose for this session alone.
 */
export function dropFailedCreation(): void {
  const store = useAppStore.getState()
  const failedId = recordingSessionId()
  if (latest?.localId === failedId) {
    const { session_config, error } = sessionOf(failedId) ?? {}
    // After a "bad_request", the doctor is asked to correct the preferences, which must then be used.
    const isKept = session_config !== latest.preferred && error?.api_code?.toLowerCase() !== 'bad_request'
    dropped = {
      ...latest,
      request: { ...latest.request, session_config: isKept ? session_config : undefined },
    }
    store.setPendingQueueHandoff(latest.handoff)
    if (latest.request.willRecord) store.setAutoStartRecording(true)
  }
  store.clearSessionV2Content(failedId)
  store.clearRecordingSessionId()
}

/** Call when the doctor has pressed start: see `willRecord`. */
export function recordOnceCreated(sessionId: string): void {
  if (latest?.localId === sessionId) latest.request.willRecord = true
}

/** The page that shows the failure need not be on screen. */
function warnIfNotStarted(): null {
  const localId = latest?.localId ?? ''
  const failure = sessionOf(localId)?.error?.message
  if (failure && (latest?.request.willRecord || useAppStore.getState().autoStartRecording))
    tellNotStarted(localId, failure)
  return null
}

async function create(request: NewSession): Promise<string | null> {
  endOtherRecordings()
  // Identifies the session until the server responds, and is proposed to the server as the id.
  const localId = randomSessionId()
  const startedAt = Date.now()
  const store = useAppStore.getState()
  const { upload_type = 'chunked' } = request
  if (upload_type !== 'single') store.setSessionSystemAudioOverride(null)
  const handoff = store.pendingQueueHandoff
  store.setPendingQueueHandoff(null)
  const retried = !request.force && dropped?.handoff === handoff ? dropped : null
  dropped = null
  const {
    encounter_id = handoff?.encounterId,
    session_config: chosen,
    onCreated,
    willRecord,
  } = { ...retried?.request, ...request }
  const { input_languages, output_format_template, consultation_mode, model_type } =
    store.userLevelPreferences
  const preferred = { input_languages, output_format_template, consultation_mode, model_type }
  const session_config = chosen ?? preferred
  latest = { localId, handoff, request: { encounter_id, onCreated, willRecord }, preferred }
  const replacedId = request.replacedId ?? retried?.localId
  if (replacedId) changeId(replacedId, localId)
  const patient = request.patient_details ?? handoff?.patient ?? null
  const appointment = appointmentOf(handoff)
  // An appointment whose recording never began must not be completed by this patient's, nor block the queue's buttons.
  if (store.queueRecordingAppointmentId !== appointment?.a_id) store.setQueueRecordingAppointmentId(null)

  try {
    store.setSessionV2Content(localId, {
      phase: 'idle',
      patient_details: patient,
      session_config,
      conversation_id: request.conversation_id ?? null,
      ...(appointment && { additional_data: appointment }),
    })
    store.setRecordingSessionId(localId)
    store.setNewSessionId(localId)

    const additional_data = {
      model_training_consent: store.userLevelPreferences.model_training_consent.value,
      system_info: collectSystemInfo(),
      ...(encounter_id && { encounter_id }),
      ...appointment,
      _flavour: getFlavour(),
      ...session_config,
    }
    const body = {
      session_id: localId,
      templates: session_config.output_format_template.map(({ id }) => id),
      language_hint: session_config.input_languages.map(({ id }) => id),
      model: session_config.model_type,
      transcript_language: store.userLevelPreferences.output_language || 'en-IN',
      upload_type,
      communication_protocol: 'http',
      session_mode: session_config.consultation_mode,
      ...(patient && { patient_details: patientFields(patient) }),
      additional_data,
    }
    const response = await withAuthRetry(() => scribeService.createSession(body, 'v2'), 'create session')
    if (!response.success || !response.data) {
      reportRefusal(localId, response.success ? undefined : response.error.code, Date.now() - startedAt)
      return null
    }
    const created = response.data
    const { session_id } = created
    const tele_link = handoff?.teleLink ?? null
    takeOver(localId, created, { patient, session_config, tele_link, additional_data })
    if (appointment) void linkToAppointment(appointment.a_id, session_id, handoff)
    if (handoff && patient?.oid) void correctPatient(session_id, patient)
    if (request.conversation_id) saveConversation(session_id, request.conversation_id).catch(() => {})
    onCreated?.(session_id)
    setTelemetrySession(session_id)
    telemetry.log({
      name: 'session_created',
      properties: { session_id, duration_ms: Date.now() - startedAt },
    })
    telemetry.track({ name: 'scribeweb_new_session', properties: { session_id } })
    return session_id
  } catch (error) {
    console.error('createSession error:', error)
    telemetry.error(error, {
      domain: 'recording',
      component: 'voice_api',
      tags: { error_code: 'create_session_failed' },
      extra: { session_id: localId, network_online: navigator.onLine },
    })
    showFailure(localId, { code: 'create_session_failed', message: GENERIC_ERROR })
    return null
  }
}

function reportRefusal(session_id: string, api_code: string | undefined, duration_ms: number): void {
  const network_online = navigator.onLine
  const message = network_online ? GENERIC_ERROR : NO_INTERNET
  const properties = { session_id, message, api_code, duration_ms, network_online }
  telemetry.log({ name: 'create_session_failed', properties })
  showFailure(session_id, { code: 'create_session_failed', message, ...(api_code && { api_code }) })
}

function showFailure(localId: string, error: SessionError): void {
  setSessionError(localId, error)
  releaseUnrecordedAppointment(localId)
  if (isStillWanted(localId)) useAppStore.getState().setRecordingSessionId(localId)
}

/**
 * The doctor may have moved on to another patient meanwhile, or cleared the recording session to get a new
 * one.
 */
function isStillWanted(localId: string): boolean {
  const current = recordingSessionId()
  return current === localId || (!current && !useAppStore.getState().pendingQueueHandoff)
}

/** Replaces the local placeholder session with the server's. */
function takeOver(
  localId: string,
  created: CreatedSession,
  own: {
    patient: SessionPatient | null
    session_config: SessionConfig
    tele_link: string | null
    additional_data: Record<string, unknown>
  },
): void {
  const store = useAppStore.getState()
  const { session_id, upload_url, expires_at, created_at } = created
  const isWanted = isStillWanted(localId)
  rememberCreated(session_id)
  changeId(localId, session_id)
  store.setSessionV2Content(session_id, {
    phase: 'idle',
    patient_details: own.patient,
    created_at: created_at ?? '',
    upload_url: upload_url ?? {},
    expires_at: expires_at ?? '',
    // The doctor may have edited the settings while the request was running.
    session_config: sessionOf(localId)?.session_config ?? own.session_config,
    tele_link: own.tele_link,
    // The end of the recording sends it again with the duration: a patch replaces the whole.
    additional_data: own.additional_data,
    // The doctor may already be chatting with the assistant.
    conversation_id: sessionOf(localId)?.conversation_id ?? null,
  })
  if (isWanted) {
    store.setRecordingSessionId(session_id)
    store.setNewSessionId(session_id)
  }
  if (session_id !== localId && sessionOf(localId)) store.clearSessionV2Content(localId)
}

function appointmentOf(handoff: PendingQueueHandoff | null) {
  if (!handoff?.appointmentId) return null
  const { appointmentId: a_id, doctorId: doctor_id, clinicId: clinic_id } = handoff
  return { a_id, ...(doctor_id && { doctor_id }), ...(clinic_id && { clinic_id }) }
}

/** The front desk may have completed or corrected a patient's details since the queue was loaded. */
async function correctPatient(sessionId: string, sent: SessionPatient): Promise<void> {
  await refreshPatientByOid(sent.oid)
  const patient = useAppStore.getState().patientsByOid[sent.oid]
  const session = sessionOf(sessionId)
  if (!patient?.username || session?.patient_details?.oid !== sent.oid || session.ui.is_patient_changing)
    return
  const patient_details = patientFields(patient)
  if (canonicalJson(patient_details) === canonicalJson(patientFields(sent))) return
  changeSession(sessionId, { patient_details: patient })
  withAuthRetry(
    () => scribeService.patchSessionStatus({ patient_details }, sessionId),
    'correct patient',
  ).catch(() => {})
}

const patientFields = ({ oid, username, age, biologicalSex }: SessionPatient) => ({
  oid: oid || '',
  name: username || '',
  age: age ? String(age) : '',
  gender: biologicalSex || '',
})

async function linkToAppointment(
  appointmentId: string,
  sessionId: string,
  handoff: PendingQueueHandoff | null,
): Promise<void> {
  const linked = linkSessionToAppointment(appointmentId, sessionId)
  const { partnerSource, partnerConversationId } = handoff ?? {}
  if (!partnerConversationId || !isPartnerAgentSource(partnerSource)) return
  if (!(await seedPartnerContext(sessionId, partnerConversationId))) return
  await linked
  await markContextSynced(appointmentId, sessionId)
}
