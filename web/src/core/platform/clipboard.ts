/*
 * Copies through the host's `write` if it exists, and otherwise through the browser's clipboard
 * API.
 */
import { hostMember } from './bridge'

/**
 * One MIME type serves as both key and blob type, so the two can't disagree.
 */
const textPart = (type: string, text: string) => ({ [type]: new Blob([text], { type }) })

export interface ClipboardAdapter {
  writeText(text: string): Promise<void>
  /** Writes rich text, with a plain-text fallback. */
  writeRich(html: string, text?: string): Promise<void>
}

export const clipboard: ClipboardAdapter = {
  async writeText(text) {
    const write = hostMember('clipboardApi', 'write')
    if (write) await write({ text })
    else await navigator.clipboard.write([new ClipboardItem(textPart('text/plain', text))])
  },

  async writeRich(html, text = '') {
    const write = hostMember('clipboardApi', 'write')
    // Both formats go into one item, so the program that pastes can choose.
    const parts = { ...textPart('text/html', html), ...textPart('text/plain', text) }
    if (write) await write({ html, text })
    else await navigator.clipboard.write([new ClipboardItem(parts)])
  },
}
