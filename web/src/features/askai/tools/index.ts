// The assistant's tools. Heavy, since they work on the editor: load them with `import()`.

export { editNote, removeSection } from './edit-tools'
export { createBlankNote, createNoteFromTemplate } from './new-note-tools'
export { getPatientContext } from './patient-context'
export { generatePdf } from './pdf/generate-pdf'
export { readNote } from './read-note'
export { searchMedicine } from './search-medicine'
export { addTemplateToLibrary, listAllTemplates, listSavedTemplates } from './template-tools'
