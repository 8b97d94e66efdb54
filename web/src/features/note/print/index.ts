export { captureRenderedNote } from './capture'
export { cssLength, getPrintHeaderFooter, type PrintLetterhead } from './letterhead'
export {
  exportDocumentPdf,
  pdfFileName,
  previewDocument,
  printDocument,
  type PrintedNote,
} from './print-flows'
export { buildPrintHtml } from './print-html'
