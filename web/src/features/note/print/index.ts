export { captureRenderedNote } from './capture'
export { cssLength, getPrintHeaderFooter, LetterheadError, type PrintLetterhead } from './letterhead'
export {
  exportDocumentPdf,
  pdfFileName,
  previewDocument,
  printDocument,
  type PrintedNote,
} from './print-flows'
export { buildPrintHtml } from './print-html'
