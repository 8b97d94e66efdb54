// The shared worker "scribe-sdk-worker". It encodes and uploads for each recording over a separate port.
import { messageOf } from '@common/error-text.ts'
import { sleep } from '@common/sleep.ts'
import { singleFlight } from '@common/single-flight.ts'
import { SerialQueue } from '@common/serial-queue.ts'
import { ProtocolHttpTransport } from '../protocol/http-transport'
import type { UploadTarget } from '../protocol/records'
import { uploadChunkFile } from '../storage'
import { Mp3Encoder } from './mp3-encoder'
import type { MessageFromWorker, MessageToWorker } from './worker-messages'

type Chunk = Extract<MessageToWorker, { type: 'compress_and_upload' }>
/**
 * How long to wait for the page to answer a request for a token or an upload target.
 */
const replyTimeoutMs = 10_000

addEventListener('connect', (event) => {
  const port = (event as MessageEvent).ports[0]
  if (port) serve(port)
})

/**
 * Everything below belongs to one connection: its queue, encoder, transport and upload target are
 * not shared with other recordings.
 */
function serve(port: MessagePort): void {
  const post = (message: MessageFromWorker) => port.postMessage(message)
  const ended = new AbortController()
  const encodings = new SerialQueue()
  const uploads = new Set<Promise<void>>()
  // Loaded once and awaited by each encoding. If loading fails, every chunk is reported with
  // upload_failed.
  const encoder = Mp3Encoder.load()
  // Does nothing until a request replaces it, so a token that arrives unasked only updates the
  // transport.
  let tokenArrived: (token: string) => void = () => {}
  let targetArrived: (upload: UploadTarget | null) => void = () => {}
  let transport: ProtocolHttpTransport | null = null
  let freshTarget: UploadTarget | null = null

  /** The page does not reply when it has nothing to send, so time out to null. */
  const orNull = <T>(response: Promise<T>) => Promise.race([response, sleep(replyTimeoutMs).then(() => null)])

  const askForToken = () => {
    // The resolver is in place before the request is posted, so the answer can't be missed.
    const response = new Promise<string>((resolve) => (tokenArrived = resolve))
    post({ type: 'token_required' })
    return orNull(response)
  }
  // Uploads that fail at the same time share one request and get the same target.
  const requestUploadTarget = singleFlight(async () => {
    const response = new Promise<UploadTarget | null>((resolve) => (targetArrived = resolve))
    post({ type: 'upload_url_required' })
    // Without an answer in time, an earlier fresh target is used again; if there is none either,
    // the result is null.
    freshTarget = (await orNull(response)) ?? freshTarget
    return freshTarget
  })

  const encode = async ({ audioFrames }: Chunk) => {
    const mp3 = await encoder
    // Clears samples that an encoding which failed halfway may have left in the shared encoder.
    mp3.restart()
    mp3.add(audioFrames)
    return mp3.finish()
  }

  const upload = async (chunk: Chunk, blob: Blob) => {
    const { fileName, storageProvider, headers } = chunk
    // Built from the first chunk's headers and reused, so later tokens arrive through setAuthToken
    // and not through a chunk. "Bearer abc" becomes "abc".
    transport ??= new ProtocolHttpTransport({
      accessToken: headers.Authorization?.replace(/^Bearer /, ''),
      flavour: headers.flavour,
      onUnauthorized: askForToken,
    })
    const activeTransport = transport
    const { signal } = ended
    const send = (target: UploadTarget) =>
      uploadChunkFile(activeTransport, { fileName, blob, upload: target, storageProvider, signal })
    try {
      await send(freshTarget ?? chunk.upload)
    } catch (error) {
      // Any failure leads to one retry with a new target, not just an expired one. After an abort,
      // or without a target, the first error stands.
      const target = signal.aborted ? null : await requestUploadTarget()
      if (!target) throw error
      await send(target)
    }
  }

  const handleChunk = async (chunk: Chunk) => {
    const { fileName } = chunk
    try {
      // The encoder holds one file at a time, so encodings run one after another while uploads may
      // overlap.
      const file = await encodings.run(() => encode(chunk))
      // Sent before the upload, so the page has the MP3 even if the upload fails. The bytes are
      // copied, not transferred, and stay usable for the blob below.
      post({ type: 'chunk_encoded', fileName, chunkData: [file] })
      await upload(chunk, new Blob([file], { type: 'audio/mp3' }))
      post({ type: 'upload_success', fileName })
    } catch (error) {
      post({ type: 'upload_failed', fileName, error: messageOf(error, 'Upload failed') })
    }
  }

  port.addEventListener('message', ({ data }: MessageEvent<MessageToWorker>) => {
    switch (data.type) {
      case 'compress_and_upload': {
        // handleChunk turns errors into upload_failed messages, so one failed chunk does not
        // reject the Promise.all below.
        const work = handleChunk(data)
        uploads.add(work)
        void work.then(() => uploads.delete(work))
        break
      }
      case 'wait_for_all_uploads':
        // Covers the uploads known at this moment; chunks that arrive later are not waited for.
        // With none running, it replies at once.
        void Promise.all(uploads).then(() => post({ type: 'all_uploads_complete' }))
        break
      case 'update_auth_token':
        transport?.setAuthToken(data.token)
        tokenArrived(data.token)
        break
      case 'update_upload_url':
        targetArrived(data.upload)
        break
      case 'terminate':
        ended.abort()
        port.close()
        break
    }
  })
  // A port that is listened to with addEventListener delivers nothing until it is started.
  port.start()
}
