import { provideUserConfigSources } from '@/core/user-config'
import { loadMyTemplates } from './template-config'
import { allTemplatesQuery } from './use-all-templates'

provideUserConfigSources({ loadMyTemplates, allTemplatesQuery })

export { loadAllTemplates, loadMyTemplates, type TemplateResult } from './template-config'
export { allTemplatesQueryKey, useAllTemplates } from './use-all-templates'
