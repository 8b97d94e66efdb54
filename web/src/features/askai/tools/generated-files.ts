/** The PDFs that the assistant has made. Nothing is written to disk until the doctor downloads one. */
import { saveBlob } from '@/core/platform'

interface GeneratedFile {
  name: string
  blob: Blob
}

const MAX_FILES = 10
const generatedFileStore = new Map<string, GeneratedFile>()

/**
 * Returns the link by which the agent refers to the file. The oldest file is evicted when the store is full.
 */
export function storeFile(file: GeneratedFile): string {
  const link = `scribe-file://${crypto.randomUUID().slice(0, 8)}/${file.name}`
  generatedFileStore.set(link, file)
  if (generatedFileStore.size > MAX_FILES) generatedFileStore.delete(generatedFileStore.keys().next().value!)
  return link
}

export const getFile = (link: string): GeneratedFile | undefined => generatedFileStore.get(link.trim())

/** Returns false when the link has no file. */
export function downloadFile(link: string): boolean {
  const file = getFile(link)
  if (file) saveBlob(file.blob, file.name)
  return file !== undefined
}
