import type { JSONContent } from '@tiptap/core'

/** The last form of each generated note by its stream key, for as long as the page lives. */
const streamContentRegistry = new Map<
  string,
  { json: JSONContent | undefined; markdown: string | undefined }
>()

export const streamJson = (streamKey: string) => streamContentRegistry.get(streamKey)?.json
export const streamMarkdown = (streamKey: string) => streamContentRegistry.get(streamKey)?.markdown

/** What is missing replaces nothing. An empty text does: the doctor may have emptied the note. */
export function setStreamContent(streamKey: string, json?: JSONContent, markdown?: string): void {
  streamContentRegistry.set(streamKey, {
    json: json ?? streamJson(streamKey),
    markdown: markdown ?? streamMarkdown(streamKey),
  })
}

export const deleteStreamContent = (streamKey: string) => void streamContentRegistry.delete(streamKey)
