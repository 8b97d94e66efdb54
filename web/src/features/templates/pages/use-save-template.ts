import { useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import { GENERIC_ERROR } from '@/core/app-constants'
import { TemplateTab } from '@/core/enums'
import { withAuthRetry } from '@/core/request'
import { useAppStore, type EditableTemplate } from '@/core/store'
import { toast, useIsMounted } from '@/core/ui'
import { getSDK } from '@/features/recording/engine'
import { addCreatedTemplateToLibrary, loadAllTemplates, showLibraryChange } from '../template-config'
import { refreshTemplates } from '../use-all-templates'
import { templatesRoute } from './routes'
import { openDraftId, originalTemplate, whileSavingDraft } from './template-draft'

const LOG_TAG = 'add/update template error'

const fieldsOf = ({ title, desc }: EditableTemplate) => ({ title: title ?? '', desc, section_ids: [] })

interface FailedCreation {
  title: string
  desc: string
  /** The templates that were there before, by id. */
  known: Record<string, string>
}
const failedCreations = new Map<string, FailedCreation>()

/** Perhaps only the response to the draft's creation was lost. Then saving again must not create a second template. */
async function findCreated(draftId: string): Promise<string | undefined> {
  const failed = failedCreations.get(draftId)
  if (!failed) return undefined
  const templates = await loadAllTemplates()
  if (!templates.ok) throw new Error(templates.message)
  const { title, desc, known } = failed
  return templates.data.find((one) => !(one.id in known) && one.title === title && one.desc === desc)?.id
}

/** Resolves to the tab that shows the saved template, or to null if the save failed. */
async function create(template: EditableTemplate, draftId: string): Promise<TemplateTab | null> {
  const fields = fieldsOf(template)
  const { title, desc = '' } = fields
  const known = useAppStore.getState().templateNameById
  const { documents } = getSDK()
  const template_id = await findCreated(draftId)
  const response: Awaited<ReturnType<typeof documents.createTemplate>> = await withAuthRetry(
    () =>
      template_id ? documents.updateTemplate({ template_id, ...fields }) : documents.createTemplate(fields),
    'create template',
  )
  if (!response.ok) {
    if (!template_id) failedCreations.set(draftId, { title, desc, known })
    return null
  }
  const id = template_id ?? response.template_id
  if (id && !(await addCreatedTemplateToLibrary(id, title)).ok) {
    toast.warning('The template was saved, but could not be added to your library. Switch it on to use it.')
    return TemplateTab.TEMPLATE_DIRECTORY
  }
  toast.success(response.msg || 'Template created successfully')
  return TemplateTab.MY_LIBRARY
}

async function update(
  template_id: string,
  template: EditableTemplate,
  draftId: string,
): Promise<TemplateTab | null> {
  const original = originalTemplate()
  // Another computer may have changed what the doctor left alone here.
  const templates = await loadAllTemplates()
  if (!templates.ok) return null
  const latest = templates.data.find(({ id }) => id === template_id)
  // Or deleted the template
  if (!latest) return create(template, draftId)
  const request = {
    template_id,
    ...fieldsOf({
      title: template.title === original?.title ? latest.title : template.title,
      desc: template.desc === original?.desc ? latest.desc : template.desc,
    }),
  }
  const response = await withAuthRetry(() => getSDK().documents.updateTemplate(request), 'update template')
  if (!response.ok) return null
  // Sessions offer the template under its name in the library.
  showLibraryChange((library) =>
    library.map((entry) => (entry.id === template_id ? { ...entry, name: request.title } : entry)),
  )
  toast.success(response.msg || 'Template updated successfully')
  return TemplateTab.TEMPLATE_DIRECTORY
}

export function useSaveTemplate() {
  const navigate = useNavigate()
  const queries = useQueryClient()
  const isMounted = useIsMounted()
  const [isSaving, setIsSaving] = useState(false)

  async function saveTemplate(): Promise<void> {
    const { templateData, templateAction, setTemplateData } = useAppStore.getState()
    if (!templateData) return console.error(LOG_TAG, 'Template data is not set')
    // Stays set after a success: a second press before the next page shows would create a second template.
    setIsSaving(true)
    const ownId = templateAction === 'edit' && !templateData.default && templateData.id
    const draftId = openDraftId()
    const tab = await whileSavingDraft(draftId, () =>
      (ownId ? update(ownId, templateData, draftId) : create(templateData, draftId)).catch(
        (error: unknown) => {
          console.error(LOG_TAG, error)
          return null
        },
      ),
    )
    if (!tab) {
      toast.error(GENERIC_ERROR)
      return setIsSaving(false)
    }
    void refreshTemplates(queries, (list) =>
      list.map((entry) => (entry.id === ownId ? { ...entry, ...fieldsOf(templateData) } : entry)),
    )
    // Back to the editor must not offer to save it again.
    if (useAppStore.getState().templateData === templateData) setTemplateData(null)
    if (isMounted()) void navigate(templatesRoute(tab))
  }

  return { isSaving, saveTemplate }
}
