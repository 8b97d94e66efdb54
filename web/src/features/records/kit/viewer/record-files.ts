/** Loads a record's file for showing, copying and saving. An error page is never mistaken for the file. */
import DOMPurify from 'dompurify'
import { getPlatform, saveBlob } from '@/core/platform'
import { fetchRecordFile } from '../../client'
import type { PreviewFile } from '../smart/types'

const OUTSIDE_LINK = /^\s*(https?|mailto):/i
const RELEASE_AFTER_MS = 120_000

/**
 * Removes whatever could run or submit, and links that are not http, https or mailto. Returns whether
 * anything was removed.
 */
export function cleanRecordHtml({ documentElement: root }: Document): boolean {
  const before = root.outerHTML
  DOMPurify.sanitize(root, {
    IN_PLACE: true,
    WHOLE_DOCUMENT: true,
    FORBID_TAGS: ['form'],
    // Custom elements may be table cells, whose texts would run together: "Warfarin 2" and "5 days"
    CUSTOM_ELEMENT_HANDLING: { tagNameCheck: () => true },
  })
  for (const link of root.querySelectorAll('a[href], area[href]'))
    if (!OUTSIDE_LINK.test(link.getAttribute('href')!)) link.removeAttribute('href')
  return root.outerHTML !== before
}

interface RecordHtml {
  /** Sanitised, and inert. */
  document: Document
  /** For a sandboxed frame: the original file, unless sanitising changed it. */
  markup: string
}

const markupOf = (document: Document) =>
  `${document.doctype ? '<!doctype html>' : ''}${document.documentElement.outerHTML}`

/** In older systems' encoding, "5 µg" is not valid UTF-8. A text that also has valid special characters is UTF-8. */
export function decodeHtml(bytes: BufferSource): string {
  const utf8 = new TextDecoder().decode(bytes)
  const isUtf8 = !utf8.includes('\uFFFD') || /[^\p{ASCII}\uFFFD]/u.test(utf8)
  return isUtf8 ? utf8 : new TextDecoder('windows-1252').decode(bytes)
}

/** Without tags, the lines of a plain text would run into each other. */
export const withItsLines = (text: string): string =>
  /<[a-z!/][^>]*>/i.test(text) || !text.trim() ? text : `<div style="white-space: pre-wrap">${text}</div>`

export async function loadRecordHtml(url: string): Promise<RecordHtml> {
  const file = decodeHtml(await (await fetchRecordFile(url)).arrayBuffer())
  if (file.trimStart().startsWith('%PDF')) throw new Error('The file is a PDF, not HTML')
  const text = withItsLines(file)
  const document = new DOMParser().parseFromString(text, 'text/html')
  return { document, markup: cleanRecordHtml(document) ? markupOf(document) : text }
}

function temporaryUrl(blob: Blob): string {
  const url = URL.createObjectURL(blob)
  setTimeout(() => URL.revokeObjectURL(url), RELEASE_AFTER_MS)
  return url
}

/**
 * Opens in the system's browser: this page may be recording, and must never navigate. Returns whether it
 * succeeded.
 */
export async function openOutside(url: string): Promise<boolean> {
  const { system } = getPlatform()
  if (!system || !/^https?:/i.test(url)) return false
  await system.openExternal(url)
  return true
}

/** Saves the file under `name`. When it can't be fetched, its link is opened outside; any other link fails. */
export async function downloadRecordFile(url: string, name: string): Promise<void> {
  try {
    saveBlob(await fetchRecordFile(url), name)
  } catch (error) {
    if (!(await openOutside(url))) throw error
  }
}

/** An object URL has this application's origin, so what opens under one must be unable to run scripts. */
async function inertUrlOf({ url, kind }: PreviewFile): Promise<string> {
  if (kind !== 'text' && /^https:/i.test(url)) return url
  if (kind === 'text') {
    const { document } = await loadRecordHtml(url)
    document.head.insertAdjacentHTML(
      'afterbegin',
      `<meta http-equiv="Content-Security-Policy" content="script-src 'none'">`,
    )
    return temporaryUrl(new Blob([markupOf(document)], { type: 'text/html;charset=utf-8' }))
  }
  const file = await fetchRecordFile(url)
  if (kind === 'pdf') return temporaryUrl(new Blob([file], { type: 'application/pdf' }))
  // An SVG may hold scripts, which don't run inside an image element.
  const page = `<img src="${temporaryUrl(file)}" style="max-width: 100%">`
  return temporaryUrl(new Blob([page], { type: 'text/html' }))
}

export async function openRecordFileInNewTab(file: PreviewFile): Promise<void> {
  window.open(await inertUrlOf(file), '_blank', 'noopener,noreferrer')
}
