/*
 * Turns the agent's HTML into a PDF, stores it and answers with a link. The letterhead is fetched
 * first, since its images decide how the page is built; the page is then printed by the platform,
 * and the blob is stored only if it has content.
 */
import { getPlatform } from '@/core/platform'
import type { ClientToolContext } from '@/features/agent'
import { getPrintHeaderFooter, pdfFileName, type PrintLetterhead } from '@/features/note/print'
import { NoteToolError } from '../../suggestions'
import { storeFile } from '../generated-files'
import { changedSinceRead } from '../model/version-as-read'
import { buildPdfHtml } from './pdf-page'

interface GeneratePdfInput {
  html: string
  file_name?: string
  letterhead?: boolean
}

export async function generatePdf(
  sessionId: string,
  input: GeneratePdfInput,
  { progress, messageId }: ClientToolContext,
) {
  // A letterhead that cannot be fetched counts as an empty one, so the PDF is still made.
  const letterhead = input.letterhead
    ? await getPrintHeaderFooter(sessionId).catch((): PrintLetterhead => ({}))
    : {}
  // Without an image the whole letterhead is dropped, its sizes included.
  const letterhead_added = !letterhead.lacksImage && Boolean(letterhead.headerImage || letterhead.footerImage)
  const name = pdfFileName(input.file_name ?? '')
  const page = buildPdfHtml(input.html, name, letterhead_added ? letterhead : undefined)
  progress({ message: 'Creating the PDF' })
  const blob = await getPlatform().printer.htmlToPdf(page)
  if (!blob.size)
    throw new NoteToolError('pdf_failed', 'The PDF came out empty; tell the doctor it could not be made')
  const notice = changedSinceRead(sessionId, messageId)
  return { link: storeFile({ name, blob }), file_name: name, letterhead_added, ...(notice && { notice }) }
}
