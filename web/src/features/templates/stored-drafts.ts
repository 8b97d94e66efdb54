/** Stores unsaved templates. Not among their pages, since a sign-out has to know what to keep before these have loaded. */
import { isRecord } from '@common/is-record.ts'
import { parseJson } from '@common/parse-json.ts'
import { getStorage } from '@/core/platform'
import { addLocalDataCleaner, keepAfterSignOut } from '@/core/request'
import type { EditableTemplate } from '@/core/store'

const KEY = 'nalvoscribe.template-drafts'

keepAfterSignOut(KEY)
// A generated template may hold details of the patient whose document it was made from.
addLocalDataCleaner(() => writeDrafts(readEveryonesDrafts().filter((draft) => !isGenerated(draft))))

export interface TemplateDraft {
  id: string
  doctor?: string | undefined
  template: EditableTemplate | null
  action: 'create' | 'ai' | 'edit'
  /** The template before the doctor's changes. */
  original?: EditableTemplate | null
}

export function readEveryonesDrafts(): TemplateDraft[] {
  const stored = parseJson(getStorage().local.get(KEY) ?? '')
  return Array.isArray(stored) ? stored.filter((draft) => isRecord(draft) && isRecord(draft['template'])) : []
}

export const writeDrafts = (drafts: TemplateDraft[]) =>
  void getStorage().local.set(KEY, JSON.stringify(drafts))

const isGenerated = ({ action }: TemplateDraft) => action === 'ai'

/** A sign-out deletes it. */
export const hasGeneratedDraft = () => readEveryonesDrafts().some(isGenerated)
