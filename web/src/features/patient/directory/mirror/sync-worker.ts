/** Fills the local mirror off the main thread. */
import type { SdkConfig } from '../config'
import { PatientDirectoryHttpClient } from '../http-client'
import { PatientDataLoader, type SyncProgress } from './data-loader'

export interface SyncWorkerRequest {
  type: 'start'
  payload: { config: SdkConfig }
}

export interface SyncWorkerMessage {
  type: 'progress' | 'complete' | 'error'
  /**
   * A progress message carries `progress`, an error message carries `error` as plain text, and a
   * complete message has no payload.
   */
  payload?: { progress?: SyncProgress; error?: string }
}

const send = (message: SyncWorkerMessage) => self.postMessage(message)

// A start message gets its own client, loader and database connection, and the connection is
// closed however the run ends. IndexedDB is shared within the origin, so the page's connections
// see what is stored here.
self.addEventListener('message', ({ data }: MessageEvent<SyncWorkerRequest>) => {
  if (data.type !== 'start') return
  const loader = new PatientDataLoader(new PatientDirectoryHttpClient(data.payload.config))
  loader
    .loadAllData({
      onProgress: (progress) => send({ type: 'progress', payload: { progress } }),
      onComplete: () => send({ type: 'complete' }),
      onError: (error) => send({ type: 'error', payload: { error } }),
    })
    .catch(() => {
      // Already sent by onError.
    })
    .finally(() => loader.mirror.close())
})
