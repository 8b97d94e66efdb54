import { beforeEach, expect, it, vi } from 'vitest'
import { clinicalNotesId } from '@services/sample/templates.ts'

const [NOTES, SOAP, SUMMARY] = [clinicalNotesId, 'sample-soap', 'sample-patient-summary']
const extra = { id: 'extra', name: 'Extra' }

/** A fresh page, which has read nothing yet. */
async function openPage() {
  // Imported here and not at the top, so that after `resetModules` the library's module state,
  // such as its unsaved changes and its queue, starts empty.
  const { configWrites } = await import('@/core/stand-ins.testing')
  const server = await (await import('./library.testing')).connectUserConfig()
  const library = await import('./template-config')
  return {
    ...library,
    server,
    ids: () => library.currentLibrary().map(({ id }) => id),
    sent: () => configWrites(server).map((data) => data['my_templates']),
    remove: (id: string) =>
      library.updateMyTemplates(library.currentLibrary().filter((entry) => entry.id !== id)),
  }
}

beforeEach(() => void vi.resetModules())

it.each([
  ['is refused', { status: 500 }],
  ['has no data', { status: 200, body: {} }],
])("sends nothing while the library's read %s, then adds to the server's list", async (_what, answer) => {
  const page = await openPage()
  page.server.fail({ path: 'my_templates=true', times: 1, ...answer })
  expect(await page.addToMyTemplates(extra)).toMatchObject({ ok: false })
  expect(page.sent()).toEqual([])
  expect(await page.addToMyTemplates(extra)).toMatchObject({ ok: true })
  expect(page.sent()).toEqual([[NOTES, SOAP, SUMMARY, 'extra']])
})

it('rolls back only the failed change when another is waiting behind it', async () => {
  const page = await openPage()
  await page.loadMyTemplates()
  let release = () => {}
  const heldUntil = new Promise<void>((resolve) => (release = resolve))
  page.server.fail({ method: 'PUT', path: '/config/', status: 500, times: 1, heldUntil })
  const first = page.remove(SOAP)
  // The change shows only after an awaited check. The second removal is worked out from the list
  // on screen, so it must start after this.
  await vi.waitFor(() => expect(page.ids()).not.toContain(SOAP))
  const second = page.remove(SUMMARY)
  await vi.waitFor(() => expect(page.ids()).toEqual([NOTES]))
  // A quit waits for both
  expect(dispatchEvent(new Event('beforeunload', { cancelable: true }))).toBe(false)
  release()
  expect([(await first).ok, (await second).ok]).toEqual([false, true])
  // The failed removal leaves the unsaved changes, and the waiting one is applied again to the
  // three known templates: without SUMMARY, NOTES and SOAP remain.
  expect(page.ids()).toEqual([NOTES, SOAP])
  expect(page.sent().at(-1)).toEqual([NOTES, SOAP])
})

it('keeps the template that another computer has added since', async () => {
  const page = await openPage()
  await page.loadMyTemplates()
  const { getSDK } = await import('@/features/recording/engine')
  const { documents, sessions } = getSDK()
  const { template_id } = await documents.createTemplate({ title: 'Diet', desc: '', section_ids: [] })
  const my_templates = [NOTES, SOAP, SUMMARY, template_id]
  // Goes past the library's own code, so the page still knows three templates while the server
  // holds four.
  await sessions.updateConfig({ request_type: 'user', data: { my_templates } })
  await page.remove(SOAP)
  const { data } = await sessions.getConfigMyTemplates()
  expect(data?.my_templates?.map(({ id }) => id)).toEqual([NOTES, SUMMARY, template_id])
  expect(page.ids()).toEqual([NOTES, SUMMARY, template_id])
})

it('puts a created template first on screen and last on the server', async () => {
  const page = await openPage()
  await page.addCreatedTemplateToLibrary('extra', 'Extra')
  expect(page.ids()).toEqual(['extra', NOTES, SOAP, SUMMARY])
  // Only the created id sorts as 1 and the others as 0, so it moves to the end and the rest keep
  // their order.
  expect(page.sent()).toEqual([[NOTES, SOAP, SUMMARY, 'extra']])
})
