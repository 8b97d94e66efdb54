export { sectionsToDocument, sectionsToMarkdown } from './note-converters'
export type { NoteSection, SectionKind } from './section'
