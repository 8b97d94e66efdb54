export { converterOf } from './kinds'
export { FOLLOW_UP_DATE_LABEL, followUpDateRowMarkdown, followUpFieldLabel } from './kinds/follow-up'
export {
  ipAdmissionFieldLabel,
  ipProcedureLineMarkdown,
  RECOMMENDED_PROCEDURES_LABEL,
} from './kinds/ip-admission'
export { VITAL_COLUMNS, vitalTableMarkdown } from './kinds/vitals'
export {
  buildLineItem,
  buildLineItemList,
  lineItemListMarkdown,
  lineItemsOf,
  readLineItem,
  type LineItemEntry,
} from './line-items'
export { inlineMarkdownToJson, isPlainMarkdown, markdownToHtml, noteMarkdownToJson } from './markdown-import'
export { emptyParagraph, textBlock } from './nodes'
export { readTablePayload } from './payload'
export { orderedSections, sectionsToDocument, sectionsToMarkdown, sectionToBlock } from './note-converters'
export {
  insertBeforeLabResultTable,
  isUnchangedLabMerge,
  labResultsMarkdown,
  mergeLabResults,
  type LabMergeResult,
  type LabReading,
  type LabResultInput,
  withResultDates,
} from './lab-result-sections'
export type {
  NoteSection,
  SectionKind,
  SectionPayload,
  SectionStatusState,
  TableHeader,
  TablePayload,
} from './section'
export { configuredTableMarkdown, holdsOnlySuggestions, isOnlySuggested, pipeTable } from './tables'
export { normaliseTiptapJson } from './legacy-upgrade'
export { blocksToMarkdown, inlineToMarkdown, inlineToPlainText } from './block-markdown'
export { blocksToPayload, comparableContent, documentToSections, kindBlockOf } from './document-to-sections'
export { diagnosisItemToLineItem, diagnosisRowToItem, type DiagnosisItem } from './kinds/diagnosis'
export { bulletListToPayload, tableToPayload } from './kinds/standard-blocks'
export { isSymptomList, symptomItemText } from './kinds/symptoms'
export * from './new-sections'
