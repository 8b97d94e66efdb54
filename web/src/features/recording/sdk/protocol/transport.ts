export interface ProtocolRequest {
  method: 'GET' | 'POST' | 'PATCH'
  url: string
  body?: unknown
  /** Applied last: they override the transport's own. */
  headers?: Record<string, string>
  /** Statuses that count as success besides 2xx. */
  acceptStatuses?: readonly number[]
  /** The request outlives the page. */
  keepAlive?: boolean
  isUpload?: boolean
  uploadBlob?: Blob
  /** Makes the upload a multipart form: these fields first, then the file. */
  uploadFormFields?: Record<string, string> | undefined
  uploadFileFieldName?: string | undefined
  uploadFileName?: string
  /** False sends an upload without identity headers and cookies. */
  attachAuth?: boolean
  /** For uploads; defaults to 2. Other requests are retried only once, after a token refresh. */
  maxRetries?: number | undefined
  /** An abort ends the request, its retries and the waits between them. */
  signal?: AbortSignal | undefined
}

export interface ProtocolResponse {
  status: number
  /** By lower-case name. */
  headers: Record<string, string>
  /** The parsed JSON body; for any other body `{ success: the ETag, or "OK" }`. */
  data: unknown
}

export interface ProtocolTransport {
  /** Rejects with a ScribeError. */
  request(request: ProtocolRequest): Promise<ProtocolResponse>
  setAuthToken(token: string): void
  destroy(): void
}

export interface TransportOptions {
  accessToken?: string | undefined
  flavour?: string | undefined
  debug?: boolean | undefined
  /** Resolves to a fresh token, already set on the transport, or to null. */
  onUnauthorized?: (() => Promise<string | null>) | undefined
}
