import { getBlobStore } from '@/core/platform'
import type { AudioStore } from '../sdk'

const has = async (sessionId: string, fileName: string) =>
  (await getBlobStore().list(sessionId)).includes(fileName)

/**
 * The copies of recorded audio on this computer, encrypted by the host. The store of a page without a host can't
 * give back a single file, so there a put fails and the recording keeps its file in memory.
 */
export const localAudioStore: AudioStore = {
  async put(sessionId, fileName, file) {
    await getBlobStore().put(sessionId, fileName, file)
    if (!(await has(sessionId, fileName))) throw new Error(`${fileName} can't be read back by its name`)
  },
  list: (sessionId) => getBlobStore().list(sessionId),
  get: async (sessionId, fileName) =>
    (await has(sessionId, fileName)) ? getBlobStore().get(sessionId, fileName) : null,
}
