export { loadAllTemplates, loadMyTemplates, type TemplateResult } from './template-config'
export { allTemplatesQuery, allTemplatesQueryKey, useAllTemplates } from './use-all-templates'
