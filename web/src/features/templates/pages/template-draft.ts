import { isRecord } from '@common/is-record.ts'
import { parseJson } from '@common/parse-json.ts'
import { getStorage } from '@/core/platform'
import { useAppStore, type EditableTemplate } from '@/core/store'

const KEY = 'nalvoscribe.template-draft'

/** An unsaved template. It survives leaving the editor, a reload and a restart. */
export interface TemplateDraft {
  template: EditableTemplate
  action: 'create' | 'ai' | 'edit'
}

/** Keeps the template that is open in the editor. */
export function keepTemplateDraft(): void {
  const { templateData: template, templateAction: action } = useAppStore.getState()
  getStorage().local.set(KEY, JSON.stringify({ template, action }))
}

export function readTemplateDraft(): TemplateDraft | null {
  const stored = parseJson(getStorage().local.get(KEY) ?? '')
  return isRecord(stored) && isRecord(stored['template']) ? (stored as unknown as TemplateDraft) : null
}

export const dropTemplateDraft = () => getStorage().local.remove(KEY)

export function openTemplateDraft({ template, action }: TemplateDraft): void {
  const { setTemplateData, setTemplateAction } = useAppStore.getState()
  setTemplateData(template)
  setTemplateAction(action)
}
