import type { JSONContent } from '@tiptap/core'

/** The latest content of each generated note by its stream key, kept for the life of the page. */
const streamContentRegistry = new Map<
  string,
  { json: JSONContent | undefined; markdown: string | undefined }
>()

export const streamJson = (streamKey: string) => streamContentRegistry.get(streamKey)?.json
export const streamMarkdown = (streamKey: string) => streamContentRegistry.get(streamKey)?.markdown

/**
 * An undefined argument keeps the old value. An empty string replaces it: the doctor may have emptied the
 * note.
 */
export function setStreamContent(streamKey: string, json?: JSONContent, markdown?: string): void {
  streamContentRegistry.set(streamKey, {
    json: json ?? streamJson(streamKey),
    markdown: markdown ?? streamMarkdown(streamKey),
  })
}

export const deleteStreamContent = (streamKey: string) => void streamContentRegistry.delete(streamKey)
