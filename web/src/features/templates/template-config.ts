import { withAuthRetry } from '@/core/request'
import { useAppStore, type TemplateOption } from '@/core/store'
import { getSDK, type TemplateListEntry } from '@/features/recording/engine'

export type TemplateResult<T> = { ok: true; data: T } | { ok: false; message: string }

const FAILED = { ok: false, message: 'Something went wrong. Please try again.' } as const

/** Reads the doctor's template library into the store. */
export async function loadMyTemplates(): Promise<TemplateResult<TemplateOption[]>> {
  const answer = await withAuthRetry(() => getSDK().sessions.getConfigMyTemplates(), 'get nalvoscribe config')
  if (answer.status_code >= 400) return FAILED
  const data = answer.data?.my_templates ?? []
  useAppStore.getState().setUserSelectedTemplatesList(data)
  return { ok: true, data }
}

/** Reads every template that the doctor can use, and their names into the store. */
export async function loadAllTemplates(): Promise<TemplateResult<TemplateListEntry[]>> {
  const answer = await withAuthRetry(() => getSDK().documents.getAllTemplates(), 'get all templates')
  if (answer.status_code >= 400) return FAILED
  const data = answer.items ?? []
  const names = data.filter((template) => template.id).map(({ id, title }) => [id, title || ''])
  useAppStore.getState().setTemplateNameById(Object.fromEntries(names) as Record<string, string>)
  return { ok: true, data }
}
