export {
  decodeMarkdown,
  encodeMarkdown,
  fetchFreshEditUrl,
  fetchFreshGetUrl,
  saveDocumentMarkdown,
} from './document-markdown'
