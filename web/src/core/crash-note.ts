import { parseJson } from '@common/parse-json.ts'
import { getBlobStore, getHost } from './platform'

const FILE = 'note.json'

// Without a host, files can't be overwritten.
const canKeepNotes = () => getHost() === 'desktop'

/**
 * A small JSON file that a crash leaves behind for the next page. It is kept beside the local copies of audio: unlike the
 * browser's storage these are on disk at once, and belong to one doctor.
 */
export const crashNote = (folder: string) => ({
  write(content: unknown): void {
    if (!canKeepNotes()) return
    getBlobStore()
      .put(folder, FILE, new TextEncoder().encode(JSON.stringify(content)))
      .catch((error: unknown) => console.error(`The note "${folder}" could not be written:`, error))
  },
  async read(): Promise<unknown> {
    const store = getBlobStore()
    if (!canKeepNotes() || !(await store.has(folder))) return null
    return parseJson((await (await store.get(folder, FILE))?.text()) ?? '')
  },
})
