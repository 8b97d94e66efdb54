import { getBlobStore, saveBlob } from '@/core/platform'
import type { AudioStore } from '../../sdk'
import { noteSafeAudio } from './recording-note'

const has = async (sessionId: string, fileName: string) =>
  (await getBlobStore().list(sessionId)).includes(fileName)

/** Sessions with audio that is only in memory, for example because the disk is full. */
const unstored = new Set<string>()

/** Sessions whose recorder is stopping, until its last audio is stored. */
const expectingLast = new Set<string>()

export const hasUnstoredAudio = (sessionId: string) => unstored.has(sessionId) || expectingLast.has(sessionId)

/** `stopRecorder` still cuts and encodes the last audio, which is only in memory until it is stored. */
export async function expectLastAudio<T>(sessionId: string, stopRecorder: () => Promise<T>): Promise<T> {
  expectingLast.add(sessionId)
  try {
    return await stopRecorder()
  } finally {
    expectingLast.delete(sessionId)
  }
}

/**
 * Local copies of recorded audio, encrypted by the host. Without a host, single files can't be read back, so
 * `put` fails and the recording keeps its file in memory.
 */
export const localAudioStore: AudioStore = {
  async put(sessionId, fileName, file) {
    const isLast = expectingLast.has(sessionId)
    try {
      await getBlobStore().put(sessionId, fileName, file)
      if (!(await has(sessionId, fileName))) throw new Error(`${fileName} can't be read back by its name`)
    } catch (error) {
      unstored.add(sessionId)
      throw error
    }
    if (isLast) expectingLast.delete(sessionId)
    noteSafeAudio(sessionId)
  },
  list: (sessionId) => getBlobStore().list(sessionId),
  get: async (sessionId, fileName) =>
    (await has(sessionId, fileName)) ? getBlobStore().get(sessionId, fileName) : null,
}

export async function downloadLocalAudio(sessionId: string): Promise<void> {
  try {
    const audio = await getBlobStore().get(sessionId, '')
    if (audio) saveBlob(audio, `session-${sessionId}.mp3`)
    else console.warn('No audio chunks found')
  } catch (error) {
    console.error('failed to get audio', error)
  }
}

/** Call when the doctor has discarded or deleted the session. Single files can't be deleted, so they are emptied. */
export async function eraseLocalAudio(sessionId: string): Promise<void> {
  const store = getBlobStore()
  try {
    for (const fileName of await store.list(sessionId)) await store.put(sessionId, fileName, new Uint8Array())
  } catch (error) {
    console.error('The local copies of a discarded recording could not be erased:', error)
  }
}
