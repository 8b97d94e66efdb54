/** The messages between the page and the encoding worker. */
import type { UploadHeaders } from '../contracts'
import type { UploadTarget } from '../protocol/records'

export type MessageToWorker =
  | {
      type: 'compress_and_upload'
      audioFrames: Float32Array
      fileName: string
      storageProvider: string
      upload: UploadTarget
      headers: UploadHeaders
    }
  /** The reply is "all_uploads_complete", once nothing is outstanding. */
  | { type: 'wait_for_all_uploads' }
  | { type: 'update_auth_token'; token: string }
  /** The reply to "upload_url_required"; null when no fresh target is available. */
  | { type: 'update_upload_url'; upload: UploadTarget | null }
  | { type: 'terminate' }

export type MessageFromWorker =
  | { type: 'chunk_encoded'; fileName: string; chunkData: Uint8Array<ArrayBuffer>[] }
  | { type: 'upload_success'; fileName: string }
  | { type: 'upload_failed'; fileName: string; error: string; chunkData?: Uint8Array<ArrayBuffer>[] }
  | { type: 'all_uploads_complete' }
  | { type: 'token_required' }
  | { type: 'upload_url_required' }
