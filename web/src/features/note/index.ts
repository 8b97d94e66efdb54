export {
  decodeMarkdown,
  encodeMarkdown,
  fetchFreshEditUrl,
  fetchFreshGetUrl,
  saveDocumentMarkdown,
} from './document-markdown'
export { effectiveOutputTemplates } from './output-templates'
export { fetchDocumentMarkdown, loadDocumentContent } from './read-document'
