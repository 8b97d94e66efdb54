/*
 * Builds the URLs and bodies for session, configuration and doctor requests and sends them through
 * `callApi`, so a failed request comes back as a result with `ok: false` instead of a rejection.
 * Some methods pass that result on unchanged, while history, letterhead and clinics reshape the
 * successful response. Calls that create, end or patch a session, and those for discovery, go to
 * the recording SDK's client instead, so their results follow its conventions and not those of
 * `callApi`.
 */
import { recordsOf } from '@common/outside-data.ts'
import type { CreateSessionRequest, EndSessionRequest, PatchSessionRequest, ZozivoZOV } from '../sdk'
import {
  chooseHeaderFooter,
  defaultHeaderFooter,
  type DoctorHeaderFooter,
  type DoctorProfile,
} from './header-footer'
import type { ScribeHosts } from './hosts'
import { callApi, type ScribeClientResponse } from './results'
import type { ScribeTransport } from './transport/transport'

interface PastSession {
  txn_id: string
  created_at?: string
  /**
   * Other fields pass through untyped, so check them before use.
   */
  [field: string]: unknown
}

interface UpdateConfigRequest {
  /**
   * `string & {}` accepts any string while editors still suggest 'user'.
   */
  request_type: 'user' | (string & {})
  /** Only the fields that change. */
  data: Record<string, unknown>
  /** URL query string, without "?". */
  query_params?: string
}

interface BusinessEntities {
  data: { clinics?: { clinic_id: string; name: string; doctors?: string[] }[] }
}

/** Sessions, the user's configuration, and the doctor's clinics and letterhead. */
export class ScribeSessionsApi {
  private readonly transport: ScribeTransport
  private readonly hosts: ScribeHosts
  private readonly quorvelClient: ZozivoZOV

  constructor(transport: ScribeTransport, hosts: ScribeHosts, quorvelClient: ZozivoZOV) {
    this.transport = transport
    this.hosts = hosts
    this.quorvelClient = quorvelClient
  }

  async getSessionHistory({ txn_count, oid }: { txn_count: number; oid?: string | undefined }) {
    // An empty or missing `oid` adds no parameter: a count of 20 gives `?count=20`, and with an
    // `oid` of "a1" `?count=20&oid=a1`.
    const query = new URLSearchParams({ count: String(txn_count), ...(oid && { oid }) })
    const response = await callApi<{ data: PastSession[] }>(
      this.transport,
      { method: 'GET', url: `${this.hosts.voiceV2}/transaction/history?${query}` },
      'Failed to fetch transactions,',
    )
    if (!response.ok) return response
    const { data, status_code } = response
    const message = `Past ${txn_count} transactions fetched successfully.`
    // `data` is undefined when the body holds no list, even though `ok` is true. The message names
    // the requested count, not the number received.
    return {
      ok: true,
      data: Array.isArray(data) ? recordsOf(data) : undefined,
      status_code,
      message,
    } as ScribeClientResponse<{ data: PastSession[] }>
  }

  deleteSession({ txn_id }: { txn_id: string }) {
    return callApi(
      this.transport,
      { method: 'DELETE', url: `${this.hosts.voiceV2}/transaction/${inPath(txn_id)}` },
      'Failed to delete transaction,',
    )
  }

  getSessionDetails(request: {
    session_id: string
    presigned?: boolean | undefined
    version?: string | undefined
  }) {
    const { session_id, presigned = false, version } = request
    // `presigned` is sent even when omitted, as "false"; `version` is sent only when not empty.
    const query = new URLSearchParams({ presigned: String(presigned), ...(version && { version }) })
    return callApi<{ data: Record<string, unknown> }>(
      this.transport,
      { method: 'GET', url: `${this.hosts.voiceV1}/sessions/${inPath(session_id)}?${query}` },
      'Failed to fetch session details,',
    )
  }

  getSuggestedMedications(sessionId: string) {
    const url = `${this.hosts.nalvoHost}/voice/v1/session/${inPath(sessionId)}/suggested-medications`
    return callApi(this.transport, { method: 'GET', url }, 'Failed to fetch suggested medications,')
  }

  addSessionContext({ txn_id, context }: { txn_id: string; context: unknown }) {
    const url = `${this.hosts.voiceV1}/sessions/${inPath(txn_id)}/context`
    return callApi(
      this.transport,
      { method: 'PATCH', url, body: { context } },
      'Failed to add session context,',
    )
  }

  removeSessionContext({ txn_id, context }: { txn_id: string; context: unknown }) {
    const url = `${this.hosts.voiceV1}/sessions/${inPath(txn_id)}/context`
    return callApi(
      this.transport,
      { method: 'DELETE', url, body: { context } },
      'Failed to remove session context,',
    )
  }

  updateResultSummary({ txnId, data }: { txnId: string; data: unknown }) {
    const url = `${this.hosts.voiceV3}/status/${inPath(txnId)}`
    // The 30 s replace the transport's default limit and still grow with the body: 250,000
    // characters of JSON get 32 s.
    return callApi(
      this.transport,
      { method: 'PATCH', url, body: data, timeout: 30_000 },
      'Failed to update result summary,',
    )
  }

  getConfig() {
    return this.readConfig<Record<string, unknown>>('')
  }

  getConfigMyTemplates() {
    return this.readConfig<{ my_templates?: { id: string; name: string }[] }>('?my_templates=true')
  }

  /**
   * `query_params` goes into the URL unescaped, so the caller must encode it. If the request
   * throws, the result still has the usual fields: `msg` repeats the error message, `request_type`
   * is echoed and `data` is an empty object.
   */
  updateConfig(request: UpdateConfigRequest) {
    const query = request.query_params ? `?${request.query_params}` : ''
    return callApi<{ msg: string; request_type: string; data: Record<string, unknown> }>(
      this.transport,
      { method: 'PUT', url: `${this.hosts.voiceV2}/config/${query}`, body: request },
      'Failed to update config,',
      (msg) => ({ msg, request_type: request.request_type, data: {} }),
    )
  }

  /** The letterhead for printing. Always returns one, even after a failure. */
  async getDoctorHeaderFooter(request: { doctor_oid: string; clinic_id?: string | undefined }) {
    // `callApi` spreads the body's fields into the response, so the response itself serves as the
    // profile below. When the request throws, the default letterhead takes the place of `data`.
    const response = await callApi<DoctorProfile & { data: DoctorHeaderFooter }>(
      this.transport,
      {
        method: 'GET',
        url: `${this.hosts.torlinHost}/profile/get/doctorprofile/${inPath(request.doctor_oid)}`,
      },
      'Failed to fetch doctor header/footer,',
      () => ({ data: defaultHeaderFooter() }),
    )
    if (!response.ok) return response as ScribeClientResponse<{ data: DoctorHeaderFooter }>
    const data = chooseHeaderFooter(response, request.clinic_id)
    return { ok: true, data, status_code: response.status_code } as ScribeClientResponse<{
      data: DoctorHeaderFooter
    }>
  }

  /**
   * The request carries no doctor id, so the doctor's clinics are picked out here. When none
   * match, `data` is null rather than an empty list, and `ok` stays true.
   */
  async getDoctorClinics({ doctor_id }: { doctor_id: string }) {
    type Result = ScribeClientResponse<{ data: { clinic_id: string; name: string }[] | null }>
    const response = await callApi<Partial<BusinessEntities>>(
      this.transport,
      { method: 'GET', url: `${this.hosts.nalvoHost}/dr/v1/business/entities` },
      'Failed to fetch doctor clinics,',
    )
    const { ok, status_code } = response
    if (!ok) return { ...response, data: null } as Result
    const clinics = response.data?.clinics ?? []
    if (!clinics.length) return { ok, data: null, status_code, message: 'No clinics found' } as Result
    // A clinic without a `doctors` list counts as not belonging to the doctor.
    const own = clinics.filter((clinic) => clinic.doctors?.includes(doctor_id))
    if (!own.length)
      return { ok, data: null, status_code, message: 'No clinics found for this doctor' } as Result
    return { data: own.map(({ clinic_id, name }) => ({ clinic_id, name })), ok, status_code } as Result
  }

  createSession(body: CreateSessionRequest, version?: string) {
    return this.quorvelClient.createSession(body, version)
  }

  endSession(body: EndSessionRequest, sessionId?: string) {
    return this.quorvelClient.endSession(body, sessionId)
  }

  patchSessionStatus(patch: PatchSessionRequest, sessionId?: string) {
    return this.quorvelClient.updateSession(patch, sessionId)
  }

  getDiscoveryDocument() {
    return this.quorvelClient.getDiscoveryDocument()
  }

  getDiscoveryConfig() {
    return this.quorvelClient.getDiscoveryConfig()
  }

  refreshDiscovery() {
    return this.quorvelClient.refreshDiscovery()
  }

  /**
   * `query` follows the path directly, so it must be empty or bring its own "?"; `updateConfig`
   * adds the "?" itself.
   */
  private readConfig<Data>(query: string) {
    return callApi<{ data: Data }>(
      this.transport,
      { method: 'GET', url: `${this.hosts.voiceV2}/config/${query}` },
      'Failed to fetch configurations,',
    )
  }
}

/**
 * Keeps an id within one path segment: "a/b" becomes "a%2Fb". Defined after the class, which works
 * because the methods read it only when called.
 */
const inPath = encodeURIComponent
