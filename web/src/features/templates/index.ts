export {
  addToMyTemplates,
  loadAllTemplates,
  loadMyTemplates,
  updateMyTemplates,
  type MyTemplateEntry,
  type TemplateResult,
} from './template-config'
export { allTemplatesQuery, allTemplatesQueryKey, useAllTemplates } from './use-all-templates'
export { TemplateEditorSkeleton, TemplatesPageSkeleton } from './skeletons'
export { useFavouriteLoss, useFavouriteNotes, type FavouriteNoteListItem } from './use-favourite-notes'
export { hasGeneratedDraft } from './stored-drafts'
