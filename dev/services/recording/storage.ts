import type { PresignedForms } from './forms.ts'
import { problem, type Service, type ServiceRequest } from '../service.ts'
import type { SessionStore, StoredSession } from './session-store.ts'

/** Object storage has no users, so a request with any of these headers is a client bug. */
const identityHeaders = ['authorization', 'auth', 'cookie', 'flavour', 'x-timezone']

export function recordingStorage(sessions: SessionStore, forms: PresignedForms): Service {
  const take = async (request: ServiceRequest): Promise<string | null> => {
    const surplus = identityHeaders.filter((name) => request.headers[name])
    if ((request.headers['accept'] ?? '*/*') !== '*/*') surplus.push('accept')
    if (surplus.length > 0) return `Leave out the header ${surplus.join(', ')}.`
    const found = forms.check(Array.from(await request.form()))
    if ('problem' in found) return found.problem
    const session = sessions.get(found.sessionId)
    if (!session) return 'The session is gone.'
    return storeFile(session, found.file.name, new Uint8Array(await found.file.arrayBuffer()))
  }
  return {
    name: 'recording-storage',
    crossOrigin: 'any',
    routes: [
      {
        method: 'POST',
        path: '/storage/recordings',
        answer: async (request) => {
          const fault = await take(request)
          return fault
            ? problem(403, 'forbidden', fault)
            : { status: 204, headers: { etag: `"${request.body.length}"` } }
        },
      },
    ],
  }
}

/** Stores a file, or returns the reason for rejecting it. */
export function storeFile(session: StoredSession, fileName: string, bytes: Uint8Array): string | null {
  if (bytes.length === 0) return `${fileName} is empty.`
  if (session.end) return `${fileName} comes after the session's end.`
  if (session.cancelled) return `${fileName} comes after the session was cancelled.`
  const isChunk = session.fields['upload_type'] !== 'single'
  if (isChunk && !/^[1-9]\d*\.mp3$/.test(fileName)) return `${fileName} is no name of a chunk.`
  if (isChunk && !isSpeechMp3(bytes)) return `${fileName} is no MP3 of 16 kHz, mono and 128 kbit/s.`
  if (isChunk && bytes.length > longestChunkBytes) return `${fileName} is too long.`
  const known = session.files.get(fileName)
  if (known && !Buffer.from(known).equals(bytes)) return `${fileName} was another file before.`
  session.files.set(fileName, bytes)
  session.received.push({ fileName, size: bytes.length, at: new Date().toISOString() })
  return null
}

/** 25 s, plus the 0.1 s by which a cut may be late, plus encoder padding of up to three 36 ms frames. */
const longestChunkBytes = (25 + 0.1 + 3 * 0.036) * 16_000

/** Checks the first frame's header: MPEG-2 Layer III, 128 kbit/s, 16 kHz, one channel. */
function isSpeechMp3([sync, version = 0, rates = 0, channels = 0]: Uint8Array): boolean {
  return sync === 0xff && (version & 0xfe) === 0xf2 && (rates & 0xfc) === 0xc8 && channels >> 6 === 3
}
