export type { NoteSection, SectionKind } from './section'
