/**
 * Unsaved templates are kept on this computer, so that they survive leaving the editor, a restart and a sign-out. Only
 * the doctor who typed them sees them.
 */
import { Listeners } from '@common/listeners.ts'
import { getStorage } from '@/core/platform'
import { lastUser } from '@/core/request'
import { useAppStore, type EditableTemplate } from '@/core/store'
import { readEveryonesDrafts, writeDrafts, type TemplateDraft } from '../stored-drafts'

const signedInDoctor = () => lastUser()?.uuid

/** The draft's id of the template in the editor, and the template before the doctor's changes. */
let openId: string = crypto.randomUUID()
let original: EditableTemplate | null = null

/**
 * Puts a template into the editor, which is the next page, with the doctor's unsaved changes to it. Two drafts of one
 * template would overwrite each other when they are saved.
 */
export const openTemplate = (action: TemplateDraft['action'], template: EditableTemplate | null) =>
  resumeDraft(draftOf(template) ?? { id: crypto.randomUUID(), action, template, original: template })

/** Undefined also if the template has been changed elsewhere since. */
const draftOf = (template: EditableTemplate | null) =>
  readTemplateDrafts().findLast(
    ({ template: typed, original: before = null }) =>
      typed?.id && typed.id === template?.id && textOf(before) === textOf(template),
  )

const pageOf = (action: TemplateDraft['action']) => (action === 'create' ? 'create' : 'edit')
const openKey = (page: 'create' | 'edit') => `nalvoscribe.open-template.${page}`
const rememberOpen = (action: TemplateDraft['action']) =>
  void getStorage().session.set(openKey(pageOf(action)), openId)

export function resumeDraft(draft: TemplateDraft): void {
  openId = draft.id
  rememberOpen(draft.action)
  original = draft.original ?? null
  const { setTemplateData, setTemplateAction } = useAppStore.getState()
  setTemplateData(draft.template)
  setTemplateAction(draft.action)
}

/** The latest last. */
export const readTemplateDrafts = () =>
  readEveryonesDrafts().filter(({ doctor }) => doctor === signedInDoctor())

/** What the doctor left on this page, unless another template has been opened there since. */
export function draftLeftOn(page: 'create' | 'edit'): TemplateDraft | undefined {
  const lastOpened = getStorage().session.get(openKey(page))
  return readTemplateDrafts().findLast(
    ({ id, action }) => pageOf(action) === page && (lastOpened === null || id === lastOpened),
  )
}

const othersThan = (id: string) => readEveryonesDrafts().filter((draft) => draft.id !== id)

const textOf = (template: EditableTemplate | null) => `${template?.title ?? ''}\n${template?.desc ?? ''}`

/** Keeps what the editor holds, unless the doctor has taken back every change. */
export function keepTemplateDraft(): void {
  const { templateData: template, templateAction: action } = useAppStore.getState()
  // A generated template exists nowhere else, even without changes.
  if (action !== 'ai' && textOf(template) === textOf(original)) return dropTemplateDraft(openId)
  writeDrafts([...othersThan(openId), { id: openId, doctor: signedInDoctor(), template, action, original }])
  rememberOpen(action)
}

const saving = new Set<string>()
/** Emits when a draft was saved or discarded, or could not be saved. */
export const unsavedDraftsChanged = new Listeners()

/** Without those that are being saved: the doctor would save them a second time. */
export const readUnsavedDrafts = () => readTemplateDrafts().filter(({ id }) => !saving.has(id))

/** Whether what was last opened on this page is being saved. */
export const isBeingSaved = (page: 'create' | 'edit') =>
  saving.has(getStorage().session.get(openKey(page)) ?? '')

const textOfDraft = (id: string) =>
  textOf(readEveryonesDrafts().find((draft) => draft.id === id)?.template ?? null)

/** Drops the draft once the work has saved it, unless the doctor has opened it again meanwhile and typed more. */
export async function whileSavingDraft<T>(id: string, save: () => Promise<T | null>): Promise<T | null> {
  const textSent = textOfDraft(id)
  saving.add(id)
  const saved = await save()
  saving.delete(id)
  if (saved && textOfDraft(id) === textSent) dropTemplateDraft(id)
  else unsavedDraftsChanged.emit()
  return saved
}

export function dropTemplateDraft(id: string): void {
  writeDrafts(othersThan(id))
  unsavedDraftsChanged.emit()
}

export const openDraftId = () => openId
export const originalTemplate = () => original
