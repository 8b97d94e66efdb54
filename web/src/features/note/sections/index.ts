export { sectionsToDocument, sectionsToMarkdown } from './note-converters'
export type { NoteSection, SectionKind } from './section'
export {
  emptyLabResultTable,
  insertBeforeLabResultTable,
  labResultsMarkdown,
  mergeLabResults,
  newLabResultsSection,
  type LabMergeResult,
  type LabReading,
  type LabResultInput,
} from './lab-result-sections'
