/**
 * Keeps the directory, the session and the store in sync. Each action shows its own warning when it fails.
 */
import { canonicalJson } from '@common/canonical-json.ts'
import { AnalyticsEvent, AnalyticsEventType } from '@/core/enums'
import { tellDoctor } from '@/core/messages'
import { keepPageDuring } from '@/core/request'
import { changeSession, sessionOf, useAppStore, wasNeverCreated, type SessionPatient } from '@/core/store'
import { logBlocked, telemetry } from '@/core/telemetry'
import { toast } from '@/core/ui'
import { dropAskAiChat } from '@/features/askai'
import { fullNameOf, patientOfSession, withPatientDirectory, type PatientFields } from '@/features/patient'
import { patientToastId, whenCreated } from '@/features/recording/engine'
import { withPatientRemoval } from '../patient-lock'
import { toDirectoryChanges, toDirectoryPatient, type PatientFormValues } from './form/form-values'
import { moveToOwnAppointment } from './own-appointment'
import { offerToPublishAgain, releaseNotes, warnOfContext } from './release-notes'
import { addPatientToSession, clearPatientContext } from './session-requests'

const LINK_FAILED = 'Failed to link patient to session.'
const ADD_FAILED = 'Failed to add patient.'
const UPDATE_FAILED = 'Failed to update patient.'
const REMOVE_FAILED = 'Failed to remove patient.'

export function showPatientWarning(message: string): false {
  useAppStore.getState().setWarningInfo({ message, type: 'error', screen: 'start_session' })
  return false
}

/** The message stays: nothing else tells that the change was not saved. */
function reportUnsaved(sessionId: string, text: string, details?: string): false {
  tellDoctor({ sessionId, text, details, needsDoctor: true, id: patientToastId(sessionId) })
  return false
}

export function linkPatient(sessionId: string, patient: SessionPatient): Promise<boolean> {
  const run = { component: 'select_patient', failure: LINK_FAILED, patient }
  return runAction(sessionId, run, (id) => {
    trackAddClick()
    log('patient_selected', id, patient.oid)
    return setSessionPatient(id, patient, LINK_FAILED)
  })
}

/** `form` identifies the open form, so that corrections after a failed link go to the patient it created. */
export function createPatient(sessionId: string, values: PatientFormValues, form?: object): Promise<boolean> {
  trackAddClick()
  log('patient_added', sessionId)
  return createAndLinkPatient(sessionId, toDirectoryPatient(values), values, form)
}

/** By session: a patient who was created but whose link failed. Saving again must not create a duplicate. */
const awaitingLink = new Map<string, { oid: string; body: string; form: object | undefined }>()

export function createAndLinkPatient(
  sessionId: string,
  body: PatientFields,
  details: Omit<SessionPatient, 'oid'>,
  form?: object,
): Promise<boolean> {
  const run = { component: 'link_patient', failure: LINK_FAILED, patient: { ...details, oid: '' } }
  return runAction(sessionId, run, async (id) => {
    let oid: string
    try {
      oid = await ensureInDirectory(id, body, form)
    } catch (error) {
      reportError(error, 'add_patient', id)
      return reportUnsaved(id, ADD_FAILED, refusalOf(error))
    }
    awaitingLink.set(id, { oid, body: canonicalJson(body), form })
    const isLinked = await setSessionPatient(id, { ...details, oid }, LINK_FAILED)
    if (isLinked) awaitingLink.delete(id)
    return isLinked
  })
}

/** By session: a new patient whose creation has failed, or is on its way. The directory may have them all the same. */
const unconfirmed = new Map<string, string>()

async function ensureInDirectory(sessionId: string, body: PatientFields, form?: object): Promise<string> {
  const earlier = awaitingLink.get(sessionId)
  const json = canonicalJson(body)
  if (earlier?.body === json) return earlier.oid
  if (form && earlier?.form === form) {
    await updateInDirectory(earlier.oid, body)
    return earlier.oid
  }
  const created = unconfirmed.get(sessionId) === json && (await findCreated(body))
  if (created) return created
  unconfirmed.set(sessionId, json)
  const { oid } = await withPatientDirectory(
    workspaceId(),
    (sdk) => sdk.createPatient(body),
    'create patient',
  )
  if (!oid) throw new Error('The directory returned no id for the new patient')
  unconfirmed.delete(sessionId)
  return oid
}

/**
 * The date of birth, computed from the age on the day of their creation, and the phone number tell them from a namesake.
 * The directory may store the number without its dial code.
 */
async function findCreated({ fln = '', gen, dob, mobile = '' }: PatientFields): Promise<string | undefined> {
  const found = await withPatientDirectory(
    workspaceId(),
    (sdk) => sdk.searchPatientByPrefix(fln, 50, 'gen,dob', true),
    'find created patient',
  )
  if (!Array.isArray(found)) return undefined
  // Twins differ in none of that, so patients who were seen before are left out
  const sessions = Object.values(useAppStore.getState().sessionV2ContentById)
  const seen = new Set(sessions.map((session) => session?.patient_details?.oid))
  return found.find(
    (one) =>
      !seen.has(one.oid) &&
      fullNameOf(one) === fln &&
      one.gen === gen &&
      one.dob === dob &&
      mobile.endsWith(one.mobile ?? ''),
  )?.oid
}

/** `shown` is what the form started from. */
export async function updatePatient(
  sessionId: string,
  values: PatientFormValues,
  shown: SessionPatient,
): Promise<boolean> {
  const { oid, email } = shown
  log('patient_edit_requested', sessionId, oid)
  if (!oid) {
    logBlocked('patient_edit', sessionId, 'no_patient_oid')
    return showPatientWarning('Cannot edit a patient without an ID.')
  }
  return runAction(sessionId, { component: 'edit_patient', failure: UPDATE_FAILED }, async (id) => {
    const changes = toDirectoryChanges(values, shown)
    if (Object.keys(changes).length > 0) await updateInDirectory(oid, changes)
    if ('fln' in changes || 'dob' in changes || 'gen' in changes) offerToPublishAgain(id)
    return setSessionPatient(id, { ...values, oid, email }, 'Failed to sync patient with session.')
  })
}

export function unlinkPatient(sessionId: string, oid: string): Promise<boolean> {
  return runAction(sessionId, { component: 'remove_patient', failure: REMOVE_FAILED }, (id) => {
    log('patient_removed', id, oid)
    return setSessionPatient(id, null, REMOVE_FAILED)
  })
}

async function setSessionPatient(id: string, patient: SessionPatient | null, failure: string) {
  if (!sessionOf(id)) return false
  const previous = sessionOf(id)?.patient_details
  if (!previous || previous.oid === patient?.oid) return writePatient(id, patient, failure)

  return withPatientRemoval(id, async () => {
    // Clear the context first: if a failure left it behind, it would influence the next patient's note.
    if (!(await clearPatientContext(id, previous.oid))) return reportUnsaved(id, failure)
    if (!(await writePatient(id, patient, failure))) return false
    dropAskAiChat(id)
    await releaseNotes(id).catch((error: unknown) => reportError(error, 'release_notes', id))
    void warnOfContext(id, previous.username)
    return true
  })
}

/** A session of an earlier day keeps the patient's age of that day, unless the doctor corrects it. */
function withAgeAtVisit(id: string, patient: SessionPatient): SessionPatient {
  const filed = patientOfSession(id)
  const isCorrected = patient.age !== useAppStore.getState().patientsByOid[patient.oid]?.age
  return filed?.oid === patient.oid && filed.age && !isCorrected ? { ...patient, age: filed.age } : patient
}

async function writePatient(id: string, patient: SessionPatient | null, failure: string) {
  const details = patient && withAgeAtVisit(id, patient)
  const result = await addPatientToSession(id, details)
  const previous = sessionOf(id)
  if (!previous) return false
  if (!result.success) return reportUnsaved(id, failure, result.error.message)
  changeSession(id, { patient_details: details })
  if (patient?.oid) useAppStore.getState().setPatientByOid(patient.oid, patient)
  if (patient?.oid && patient.oid !== previous.patient_details?.oid) {
    offerToPublishAgain(id)
    void moveToOwnAppointment(id, patient.oid)
  }
  return true
}

interface Request {
  component: string
  failure: string
  /** The patient whom it links, to show meanwhile. */
  patient?: SessionPatient
}

interface Run extends Request {
  /** The doctor has asked for something else since. */
  isReplaced: boolean
  done: Promise<boolean>
}

/** New patients have no id yet, so their details tell them apart. */
const isSamePatient = (a: SessionPatient | undefined, b: SessionPatient | undefined) =>
  a?.oid === b?.oid && (Boolean(a?.oid) || canonicalJson(a) === canonicalJson(b))

/** By session: the latest action, until it is done. */
const latestRuns = new Map<string, Run>()

/**
 * Runs one action at a time for a session, under the id that the server knows it by. Of those that wait only the latest
 * runs. True if it succeeded and still holds. Never throws.
 */
async function runAction(
  sessionId: string,
  request: Request,
  action: (serverId: string) => Promise<boolean>,
): Promise<boolean> {
  const previous = latestRuns.get(sessionId)
  if (previous?.component === request.component && isSamePatient(previous.patient, request.patient)) {
    logBlocked(request.component, sessionId, 'in_flight')
    return false
  }
  if (previous) previous.isReplaced = true
  toast.dismiss(patientToastId(sessionId))
  const run: Run = { ...request, isReplaced: false, done: Promise.resolve(false) }
  setLatestRun(sessionId, run)
  const isNew = sessionId === useAppStore.getState().newSessionId
  const created = isNew ? whenCreated(sessionId) : Promise.resolve(sessionId)
  // A quit would leave the session without the patient, or with the wrong one
  run.done = keepPageDuring(async () => {
    const serverId = await created
    // The screen changes to this id, and so do the doctor's next actions
    const latest = latestRuns.get(sessionId)
    if (serverId && serverId !== sessionId && latest) setLatestRun(serverId, latest)
    await previous?.done
    return !run.isReplaced && (await perform(serverId, request, action)) && !run.isReplaced
  }).finally(() => {
    for (const [id, latest] of latestRuns) if (latest === run) setLatestRun(id, null)
  })
  return run.done
}

async function perform(
  id: string | null,
  { component, failure }: Request,
  action: (serverId: string) => Promise<boolean>,
): Promise<boolean> {
  if (!id || !sessionOf(id) || wasNeverCreated(sessionOf(id))) return showPatientWarning(failure)
  try {
    return await action(id)
  } catch (error) {
    reportError(error, component, id)
    return reportUnsaved(id, failure, refusalOf(error))
  }
}

function setLatestRun(sessionId: string, run: Run | null): void {
  if (run) latestRuns.set(sessionId, run)
  else latestRuns.delete(sessionId)
  const state = { patient_being_linked: run?.patient ?? null, is_patient_changing: run !== null }
  changeSession(sessionId, ({ ui }) => ({ ui: { ...ui, ...state } }))
}

/** The directory's error message for data that it rejects, such as a UHID that is taken. */
function refusalOf(error: unknown): string | undefined {
  const { statusCode, message } = (error ?? {}) as { statusCode?: number; message?: string }
  return statusCode === 400 || statusCode === 409 ? message : undefined
}

const workspaceId = () => useAppStore.getState().workspaceID

const updateInDirectory = (id: string, data: PatientFields) =>
  withPatientDirectory(workspaceId(), (sdk) => sdk.updatePatient({ id, data }), 'update patient')

const trackAddClick = () =>
  telemetry.track({ name: AnalyticsEvent.SCRIBEWEB_HOME_CLICKS, type: AnalyticsEventType.ADD_NEW_PATIENT })

const log = (name: string, session_id: string, patient_oid?: string) =>
  telemetry.log({ name, properties: { session_id, ...(patient_oid && { patient_oid }) } })

const reportError = (error: unknown, component: string, session_id: string) =>
  telemetry.error(error, { domain: 'patient', component, extra: { session_id } })
