import { cleanup, screen, waitFor, within } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { Route, Routes } from 'react-router'
import { beforeEach, expect, it, vi } from 'vitest'
import { sizeText, templateFileProblem } from './template-file'

// The instructions field is therefore absent here, and the tests type into the template name only.
vi.mock('./markdown-editor', () => ({ MarkdownEditor: () => null }))
beforeEach(() => {
  // The store, the open draft and the set of running saves live in modules, and would otherwise
  // carry over from one test to the next.
  vi.resetModules()
  localStorage.clear()
})

/** A freshly loaded application with only the template pages. */
async function openApp() {
  // Imported here and not at the top, so that after a module reset the test and the pages share
  // the same new store.
  const testing = await import('@/core/stand-ins.testing')
  const { useAppStore } = await import('@/core/store')
  const { TemplatesPage, TemplateCreatePage, TemplateEditPage } = await import('.')
  const server = await (await import('../library.testing')).connectUserConfig()
  const routes = (
    <Routes>
      <Route path="/template" element={<TemplatesPage />} />
      <Route path="/template/create" element={<TemplateCreatePage />} />
      <Route path="/template/edit" element={<TemplateEditPage />} />
    </Routes>
  )
  // `state` is the getter itself: call it again after each step, as an earlier result is a
  // snapshot.
  return {
    server,
    state: useAppStore.getState,
    toasts: testing.watchToasts(),
    // The bodies of the requests that create a template. Their number shows whether a save made a
    // second one.
    created: () => testing.sentBodies(server, 'POST', '/v1/template'),
    show: (path = '/template') => testing.renderPage(routes, path),
  }
}

/**
 * Waits for the card and limits further queries to it, since each card has a switch.
 */
const card = async (title: string) => within(await screen.findByRole('listitem', { name: title }))
const press = async (name: string) => userEvent.click(await screen.findByRole('button', { name }))
function gate() {
  let release = () => {}
  // The order matters: the promise assigns `release` as it is constructed, and the next property
  // reads it. The other way round, callers would get the empty function.
  return { heldUntil: new Promise<void>((resolve) => (release = resolve)), release }
}

it('moves the default output to the next template and back, and refuses to empty the library', async () => {
  const app = await openApp()
  app.show()
  // The first click passes the default to “SOAP Note”, the second to “Patient Summary”. The third
  // is refused because that one is the last in the library.
  for (const [index, title] of ['Clinical Notes', 'SOAP Note', 'Patient Summary'].entries()) {
    await userEvent.click((await card(title)).getByRole('switch'))
    // Each click must be finished before the next, as the toggle decides by the current library.
    await waitFor(() => expect(app.toasts).toHaveLength(index + 1))
  }
  expect(app.toasts.at(-1)).toMatch(/^At least one template/)
  const { toast } = await import('sonner')
  const description = 'New sessions now use “SOAP Note”.'
  expect(toast.success).toHaveBeenCalledWith(expect.any(String), { description })
  const defaultOutput = () => app.state().userLevelPreferences.output_format_template[0]?.name
  expect(defaultOutput()).toBe('Patient Summary')
  // A template outside the library has its card on this tab.
  await userEvent.click(screen.getByRole('tab', { name: 'All templates' }))
  await userEvent.click((await card('Clinical Notes')).getByRole('switch'))
  await waitFor(() => expect(app.toasts).toHaveLength(4))
  // The removals changed the default in the store only, so reading the server's lists after the
  // addition brings the saved one back.
  expect(defaultOutput()).toBe('Clinical Notes')
  const restored = 'New sessions now use “Clinical Notes”.'
  expect(toast.success).toHaveBeenLastCalledWith(expect.any(String), { description: restored })
})

it('reports a failed list request, and retries on the next mount', async () => {
  const app = await openApp()
  // Only the first request fails, so the later mount can succeed.
  app.server.fail({ path: '/v1/template', status: 500, times: 1 })
  app.show()
  await screen.findByText('Failed to fetch templates')
  // A failure must not look like an empty list.
  expect(screen.queryByText('No templates found')).toBeNull()
  // Going to the editor and back mounts the list again.
  await press('Create Template')
  await userEvent.click(screen.getByRole('link', { name: 'Templates' }))
  await card('SOAP Note')
})

it('saves a supplied template as one copy, staying busy while the library is written', async () => {
  const app = await openApp()
  const page = app.show()
  await press('Actions for SOAP Note')
  // A supplied template can be edited, which makes a copy, but not deleted.
  expect(screen.queryByRole('menuitem', { name: 'Delete' })).toBeNull()
  await userEvent.click(screen.getByRole('menuitem', { name: 'Edit' }))
  const { heldUntil, release } = gate()
  // Holds the second half of the save: the template has been created, but the library is not yet
  // written.
  app.server.fail({ method: 'PUT', path: '/config/', heldUntil })
  await press('Save Template')
  // Once the PUT is in the log, the second press falls into that gap.
  await waitFor(() => expect(app.server.log.at(-1)?.method).toBe('PUT'))
  await press('Save Template')
  release()
  await card('SOAP Note - copy')
  // The second press sent nothing.
  expect(app.created()).toHaveLength(1)
  expect(page.currentUrl()).toBe('/template?tab=my-library')
})

it("keeps the text after a failed save, then updates and deletes the doctor's own template", async () => {
  const app = await openApp()
  app.show('/template/create')
  await userEvent.type(screen.getByLabelText('Template Name'), 'Diet')
  // Drops the connection once, so the second press gets through with the text that is still in the
  // field.
  app.server.fail({ method: 'POST', path: '/v1/template', drop: true, times: 1 })
  await press('Save Template')
  await waitFor(() => expect(app.toasts).toEqual(['Something went wrong. Please try again.']))
  await press('Save Template')
  await press('Actions for Diet')
  await userEvent.click(screen.getByRole('menuitem', { name: 'Edit' }))
  await userEvent.type(screen.getByLabelText('Template Name'), ' plan')
  const { documents } = (await import('@/features/recording/engine')).getSDK()
  // Taken while the editor is open, so the store holds the template being edited.
  const template_id = app.state().templateData!.id!
  // Changes the instructions elsewhere while only the name is being changed here.
  await documents.updateTemplate({
    template_id,
    title: 'Diet',
    desc: 'From another computer',
    section_ids: [],
  })
  // The list can't be read again after the save.
  app.server.fail({ method: 'GET', path: '/v1/template', after: 1, status: 500 })
  await press('Save Template')
  await press('Actions for Diet plan')
  // The check below reads the list itself, which would still fail otherwise.
  app.server.clearFaults()
  // The later edit was sent as an update, not as a new template.
  expect(app.created()).toHaveLength(1)
  const { items } = await documents.getAllTemplates()
  // The save keeps both changes: the name typed here and the instructions from the other computer.
  expect(items?.at(-1)).toMatchObject({ title: 'Diet plan', desc: 'From another computer' })
  // The library entry carries its own copy of the name, which must follow.
  expect(app.state().userSelectedTemplatesList[0]?.name).toBe('Diet plan')
  // The card goes at once, not when the answer comes, and returns after a failure
  let refuse = () => {}
  const heldUntil = new Promise<void>((resolve) => (refuse = resolve))
  // The deletion stays pending until `refuse` is called, and then fails once. The second attempt
  // below goes through.
  app.server.fail({ method: 'DELETE', path: '/v1/template', status: 500, times: 1, heldUntil })
  await userEvent.click(screen.getByRole('menuitem', { name: 'Delete' }))
  await press('Delete')
  expect(screen.queryByText('Diet plan')).toBeNull()
  refuse()
  await press('Actions for Diet plan')
  await userEvent.click(screen.getByRole('menuitem', { name: 'Delete' }))
  await press('Delete')
  // The three supplied templates remain in the library.
  await waitFor(() => expect(app.state().userSelectedTemplatesList).toHaveLength(3))
  expect(screen.queryByText('Diet plan')).toBeNull()
})

it('creates one template when the response to the first attempt was lost, with the latest text', async () => {
  const app = await openApp()
  app.show('/template/create')
  await userEvent.type(screen.getByLabelText('Template Name'), 'Diet')
  // The server does its work and then answers 504, so the template exists although the page
  // reports a failure.
  app.server.fail({ method: 'POST', path: '/v1/template', status: 504, afterWork: true, times: 1 })
  await press('Save Template')
  await waitFor(() => expect(app.toasts).toHaveLength(1))
  // The name changes between the attempts, so repeating the first request as it was would not be
  // enough.
  await userEvent.type(screen.getByLabelText('Template Name'), ' plan')
  await press('Save Template')
  await card('Diet plan')
  const { documents } = (await import('@/features/recording/engine')).getSDK()
  const { items } = await documents.getAllTemplates()
  // One template of the doctor's own, under the later name: the retry neither added a second nor
  // kept “Diet”.
  expect(items?.filter((template) => !template.default).map(({ title }) => title)).toEqual(['Diet plan'])
})

it('follows changes from another computer, and saves a template as a new one if it was deleted there', async () => {
  const app = await openApp()
  const { documents, sessions } = (await import('@/features/recording/engine')).getSDK()
  const { template_id = '' } = await documents.createTemplate({ title: 'Diet', desc: '', section_ids: [] })
  // Makes this template the whole library, so its card shows on the first tab.
  await sessions.updateConfig({ request_type: 'user', data: { my_templates: [template_id] } })
  app.show()
  await card('Diet')
  await documents.updateTemplate({ template_id, title: 'Diet in CKD', desc: '', section_ids: [] })
  // Returning to the window makes the list load again, which brings in the new name.
  window.dispatchEvent(new Event('focus'))
  await press('Actions for Diet in CKD')
  await userEvent.click(screen.getByRole('menuitem', { name: 'Edit' }))
  await userEvent.type(screen.getByLabelText('Template Name'), ' plan')
  // Deleted while its editor is open, so the save finds nothing to update.
  await documents.deleteTemplate(template_id)
  await press('Save Template')
  await card('Diet in CKD plan')
})

it('falls back to the default template when the only one in the library is deleted', async () => {
  const app = await openApp()
  const { documents, sessions } = (await import('@/features/recording/engine')).getSDK()
  const { template_id } = await documents.createTemplate({ title: 'Diet', desc: '', section_ids: [] })
  // With this as the only entry, the deletion leaves none of the doctor's own choices.
  await sessions.updateConfig({ request_type: 'user', data: { my_templates: [template_id] } })
  app.show()
  await press('Actions for Diet')
  await userEvent.click(screen.getByRole('menuitem', { name: 'Delete' }))
  await press('Delete')
  const outputs = () => app.state().userLevelPreferences.output_format_template
  // The default output must not stay empty or keep pointing to the deleted template.
  await waitFor(() => expect(outputs()).toMatchObject([{ name: 'Clinical Notes' }]))
  expect(screen.queryByText('Diet')).toBeNull()
})

it('replaces a deleted default by the one that the next start chooses, not by a new template', async () => {
  const app = await openApp()
  app.show()
  // After this loop “New diet” comes first on the screen and “Old diet” is the default output.
  for (const title of ['Old diet', 'New diet']) {
    await press('Create Template')
    await userEvent.type(screen.getByLabelText('Template Name'), title)
    await press('Save Template')
    await card(title)
    // Only “Old diet” is made the default. Right after its save it is the first in the list, so
    // the slice below picks it.
    if (title === 'New diet') continue
    const { userLevelPreferences, userSelectedTemplatesList, setUserLevelPreferences } = app.state()
    const output_format_template = userSelectedTemplatesList.slice(0, 1)
    setUserLevelPreferences({ ...userLevelPreferences, output_format_template })
  }
  await press('Actions for Old diet')
  await userEvent.click(screen.getByRole('menuitem', { name: 'Delete' }))
  await press('Delete')
  const outputs = () => app.state().userLevelPreferences.output_format_template.map(({ name }) => name)
  // “New diet” would be the result if the default were taken from the order on the screen.
  await waitFor(() => expect(outputs()).toEqual(['Clinical Notes']))
})

it('keeps an unsaved template across a reload, and while the doctor is elsewhere', async () => {
  const { show } = await openApp()
  show('/template/create')
  await userEvent.type(screen.getByLabelText('Template Name'), 'Diet')
  // Together with the module reset this acts as a reload: the store is gone and only the stored
  // draft can bring “Diet” back.
  cleanup()
  vi.resetModules()
  const app = await openApp()
  app.show('/template/create')
  expect(screen.getByLabelText<HTMLInputElement>('Template Name').value).toBe('Diet')
  await userEvent.click(screen.getByRole('link', { name: 'Templates' }))
  await screen.findByText('“Diet” is not saved yet.')
  await press('Create Template')
  await userEvent.type(screen.getByLabelText('Template Name'), 'Knee')
  await userEvent.click(screen.getByRole('link', { name: 'Templates' }))
  // Drafts are listed with the latest last, so the second button belongs to “Knee”.
  await userEvent.click((await screen.findAllByRole('button', { name: 'Discard' }))[1]!)
  await press('Continue')
  await userEvent.type(screen.getByLabelText('Template Name'), ' plan')
  await press('Save Template')
  await card('Diet plan')
  await press('Create Template')
  // Typing a letter and deleting it restores the original text, and then no draft may remain.
  await userEvent.type(screen.getByLabelText('Template Name'), 'x{Backspace}')
  await userEvent.click(screen.getByRole('link', { name: 'Templates' }))
  await card('Diet plan')
  expect(screen.queryByText(/not saved yet/)).toBeNull()
})

it.each([
  ['once its slow save has failed', 500, 'Diet'],
  ['neither during a slow save nor after it', undefined, ''],
])('calls a template unsaved, and opens it again, %s', async (_when, status, unsaved) => {
  // With status 500 the held save fails in the end and the draft must return. Without a status it
  // succeeds and the draft must be gone.
  const app = await openApp()
  const { heldUntil, release } = gate()
  app.server.fail({ method: 'POST', path: '/v1/template', heldUntil, times: 1, status })
  app.show('/template/create')
  await userEvent.type(screen.getByLabelText('Template Name'), 'Diet')
  await press('Save Template')
  // Leaves the page while the save is still held, then opens the same address again.
  cleanup()
  app.show('/template/create')
  // The editor gives way to the list while the save runs, since saving again would create a second
  // template.
  await card('Clinical Notes')
  expect(screen.queryByText(/not saved yet/)).toBeNull()
  release()
  // The toast marks the end of the save, whether it failed or succeeded.
  await waitFor(() => expect(app.toasts).toHaveLength(1))
  expect(screen.queryAllByText(/not saved yet/)).toHaveLength(unsaved ? 1 : 0)
  cleanup()
  app.show('/template/create')
  // After the failure the page opens with “Diet”, after the success with an empty name.
  expect(screen.getByLabelText<HTMLInputElement>('Template Name').value).toBe(unsaved)
})

it('keeps what the doctor typed after a sign-out, for that doctor only', async () => {
  const app = await openApp()
  const { clearLocalUserData, rememberUser } = await import('@/core/request')
  const { keepTemplateDraft, openTemplate, readTemplateDrafts } = await import('./template-draft')
  rememberUser('asha', undefined)
  openTemplate('ai', { title: 'Made from a letter' })
  keepTemplateDraft()
  openTemplate('create', null)
  app.show('/template/create')
  await userEvent.type(screen.getByLabelText('Template Name'), 'Diet')
  await clearLocalUserData()
  rememberUser('neel', undefined)
  // Another doctor on the same computer sees none of the drafts.
  expect(readTemplateDrafts()).toEqual([])
  rememberUser('asha', undefined)
  // The draft outlives the sign-out and is there again for the doctor who typed it.
  expect(readTemplateDrafts()).toMatchObject([{ template: { title: 'Diet' } }])
})

it('edits a template with what was typed there before and not saved', async () => {
  const app = await openApp()
  app.show()
  // The second round must start from the first one's draft: “ 2” and then “3” give “copy 23”. Two
  // separate drafts would show two notices.
  for (const typed of [' 2', '3']) {
    await press('Actions for SOAP Note')
    await userEvent.click(screen.getByRole('menuitem', { name: 'Edit' }))
    await userEvent.type(screen.getByLabelText('Template Name'), typed)
    await userEvent.click(screen.getByRole('link', { name: 'Templates' }))
  }
  expect(screen.getAllByText(/not saved yet/).map(({ textContent }) => textContent)).toEqual([
    '“SOAP Note - copy 23” is not saved yet.',
  ])
})

it('keeps what is typed in a template that is opened again during its slow save', async () => {
  const app = await openApp()
  const { heldUntil, release } = gate()
  app.server.fail({ method: 'POST', path: '/v1/template', heldUntil, times: 1 })
  app.show()
  const type = async (text: string) => {
    await press('Actions for SOAP Note')
    await userEvent.click(screen.getByRole('menuitem', { name: 'Edit' }))
    await userEvent.type(screen.getByLabelText('Template Name'), text)
  }
  // The save sends “copy 2” and is held.
  await type(' 2')
  await press('Save Template')
  await userEvent.click(screen.getByRole('link', { name: 'Templates' }))
  // The draft now reads “copy 23”, which differs from the text that was sent, so the finished save
  // must not drop it.
  await type('3')
  release()
  await waitFor(() => expect(app.toasts).toHaveLength(1))
  await userEvent.click(screen.getByRole('link', { name: 'Templates' }))
  await screen.findByText('“SOAP Note - copy 23” is not saved yet.')
})

it('shows no other unsaved template after a reload', async () => {
  const { show } = await openApp()
  show()
  await press('Actions for SOAP Note')
  await userEvent.click(screen.getByRole('menuitem', { name: 'Edit' }))
  await userEvent.type(screen.getByLabelText('Template Name'), ' 2')
  await userEvent.click(screen.getByRole('link', { name: 'Templates' }))
  await press('Actions for Patient Summary')
  // Opens a second template without changing it. It becomes the last one opened on the edit page,
  // but has no draft.
  await userEvent.click(screen.getByRole('menuitem', { name: 'Edit' }))
  cleanup()
  vi.resetModules()
  const app = await openApp()
  app.show('/template/edit')
  await screen.findByText('“SOAP Note - copy 2” is not saved yet.')
  // After the reload the editor must not fall back to the “SOAP Note” draft. It leads to the list,
  // where that draft is offered as a notice.
  expect(screen.queryByLabelText('Template Name')).toBeNull()
})

it('keeps what is typed for the next template when the result of a cancelled one arrives', async () => {
  const app = await openApp()
  const page = app.show()
  const { heldUntil, release } = gate()
  app.server.fail({ path: 'ai-create-template', heldUntil, times: 1 })
  const { getSDK } = await import('@/features/recording/engine')
  // The spy passes the call on. It is there to tell when the late answer has arrived.
  const generate = vi.spyOn(getSDK().documents, 'aiGenerateTemplate')
  const text = () => screen.getByLabelText<HTMLTextAreaElement>('Paste Text Content')
  await press('AI Generate Template')
  await userEvent.type(text(), 'Knee exam')
  await press('Process Template')
  await press('Cancel')
  await press('AI Generate Template')
  // The dialog is now open for another template while the first request is still running.
  await userEvent.type(text(), 'Hip')
  release()
  await waitFor(() => expect(generate).toHaveResolved())
  await userEvent.type(text(), ' exam')
  // The late result neither cleared the text nor led to the editor.
  expect([text().value, page.currentUrl()]).toEqual(['Hip exam', '/template'])
})

it('drops a cancelled AI result once the doctor has moved on', async () => {
  const app = await openApp()
  const page = app.show()
  const { heldUntil, release } = gate()
  app.server.fail({ path: 'ai-create-template', heldUntil })
  const { getSDK } = await import('@/features/recording/engine')
  const generate = vi.spyOn(getSDK().documents, 'aiGenerateTemplate')
  await press('AI Generate Template')
  await userEvent.type(screen.getByLabelText('Paste Text Content'), 'Knee exam')
  await press('Process Template')
  await press('Cancel')
  await press('Create Template')
  // Stops in the middle of a word, so that the result arrives between two keystrokes.
  await userEvent.type(screen.getByLabelText('Template Name'), 'Mi')
  release()
  await waitFor(() => expect(generate).toHaveResolved())
  // Goes on in the field that has the focus.
  await userEvent.keyboard('ne')
  // The exact match also shows that no generated instructions got in.
  expect(app.state().templateData).toEqual({ title: 'Mine' })
  expect(page.currentUrl()).toMatch('/template/create')
})

// The limit is 2 × 1024 × 1024 = 2,097,152 bytes and is itself allowed, one byte more is not.
// Capitals in the extension are accepted, but a name without the dot is not.
it.each([
  ['SCAN.PDF', 2_097_152, null],
  ['scan.pdf', 2_097_153, 'File size exceeds 2MB limit'],
  ['letter.docx', 1, 'File type not supported: letter.docx'],
  ['pdf', 1, 'File type not supported: pdf'],
])('checks the file %s of %d bytes', (name, size, problem) => {
  expect(templateFileProblem({ name, size })).toBe(problem)
})

it('formats file sizes', () => {
  // Zero has no logarithm and stays in bytes. 1536 / 1024 gives 1.5, and 2048 gives “2 KB” because
  // converting back to a number removes the “.0”.
  expect([0, 500, 1536, 2048, 2_097_152].map(sizeText)).toEqual(['0 B', '500 B', '1.5 KB', '2 KB', '2 MB'])
})
