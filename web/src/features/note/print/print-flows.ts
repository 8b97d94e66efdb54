import { getPlatform } from '@/core/platform'
import { sessionOf, useAppStore, whenStore } from '@/core/store'
import { refreshSessionPatient } from '@/features/recording/engine'
import { ChangedElsewhereError, refreshIfChangedElsewhere } from '../documents'
import { compactPrintTransform } from './body/transform'
import { captureRenderedNote } from './capture'
import { getPrintHeaderFooter } from './letterhead'
import { markOversizedBlocks } from './oversized-blocks'
import { buildPage, buildPatientLine } from './print-html'

export interface PrintedNote {
  /** Whose name it has. */
  patientOid: string | undefined
  /** One long page, for the review dialog. */
  previewHtml: string
  /** Whether an image of the letterhead could not be loaded, and is missing on the page. */
  lacksImage: boolean
  /** Split into pages, for paper and PDF. That takes a second layout, which the preview need not wait for. */
  buildPdfHtml: () => Promise<string>
}

const storedLayout = () => useAppStore.getState().appConfig.print_compact ?? false

/**
 * Lays a rendered note out for paper; null if it is not mounted. The note is read before the first `await`, so a later
 * change of tab or session has no effect.
 */
export async function previewDocument(
  sessionId: string,
  documentId?: string,
  { compact = storedLayout(), noteHtml = captureRenderedNote(documentId) } = {},
): Promise<PrintedNote | null> {
  if (noteHtml === null) return null
  // A patient who is still being saved would be missing
  await whenStore(() => !sessionOf(sessionId)?.ui.is_patient_changing)
  const reading = Promise.all([getPrintHeaderFooter(sessionId), refreshSessionPatient(sessionId)])
  const body = compactPrintTransform(noteHtml, compact)
  const [letterhead] = await reading
  const patientLine = buildPatientLine(sessionId)
  const options = { letterhead, patientLine, compact }
  return {
    patientOid: sessionOf(sessionId)?.patient_details?.oid,
    previewHtml: buildPage(body, { ...options, mode: 'preview' }),
    lacksImage: letterhead.lacksImage ?? false,
    buildPdfHtml: () => markOversizedBlocks(buildPage(body, { ...options, mode: 'print' })),
  }
}

/** For a note that goes out at once. A publish checks its version itself. */
async function layOutLatest(sessionId: string, documentId: string, options?: { compact?: boolean }) {
  const [note, wasChangedElsewhere] = await Promise.all([
    previewDocument(sessionId, documentId, options),
    refreshIfChangedElsewhere(sessionId, documentId),
  ])
  if (wasChangedElsewhere) throw new ChangedElsewhereError()
  return note
}

/** Resolves to what was printed, once the print dialog is closed; null if the note is not mounted. */
export async function printDocument(request: {
  sessionId: string
  documentId: string
  compact?: boolean
  /** Called before the print dialog opens. */
  onLaidOut?: (note: PrintedNote) => void
}): Promise<PrintedNote | null> {
  const { sessionId, documentId, compact, onLaidOut } = request
  const note = await layOutLatest(sessionId, documentId, { compact })
  if (!note) return null
  const html = await note.buildPdfHtml()
  onLaidOut?.(note)
  await getPlatform().printer.printHtml(html)
  return note
}

/** Null if the note is not mounted or the platform can't create PDFs. A failed conversion throws. */
export async function exportDocumentPdf(
  sessionId: string,
  documentId: string,
  title: string,
): Promise<{ buffer: ArrayBuffer; fileName: string; lacksImage: boolean } | null> {
  const note = await layOutLatest(sessionId, documentId)
  if (!note) return null
  const pdf = await getPlatform().printer.htmlToPdf(await note.buildPdfHtml())
  if (!pdf.size) return null
  return { buffer: await pdf.arrayBuffer(), fileName: pdfFileName(title), lacksImage: note.lacksImage }
}

export function pdfFileName(title: string): string {
  // Nothing but hyphens is left of a title in another script
  const name = title.replace(/[^\w.-]+/g, '-').replace(/^-*(\.pdf)?$/i, 'document')
  return /\.pdf$/i.test(name) ? name : `${name}.pdf`
}
