import { screen, waitFor, within } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, it, vi } from 'vitest'
import { sleep } from '@common/sleep.ts'
import { getTransport } from '@/core/request'
import { connectStandIns, renderPage, sentBodies, watchToasts } from '@/core/stand-ins.testing'
import { useAppStore } from '@/core/store'
import { MemoryDialog } from '.'
import { deleteMemoryLine, type MemoryLine } from './memory-api'
import { groupMemoryLines } from './memory-rules'

function openDialog() {
  const { appConfig, setAppConfig } = useAppStore.getState()
  setAppConfig({ ...appConfig, ai_memory_enabled: true })
  const onOpenChange = vi.fn()
  renderPage(<MemoryDialog open onOpenChange={onOpenChange} />)
  return onOpenChange
}
const press = async (name: string) => userEvent.click(await screen.findByRole('button', { name }))
/**
 * Matches only `p` elements, so the same text in an editor or a dialog heading is not taken for
 * the row.
 */
const row = async (text: string) => within((await screen.findByText(text, { selector: 'p' })).closest('li')!)
/**
 * Uses the name as the template id too, so lines with equal names fall into one group; a null name
 * gives the id 'gone'. Only the fields these tests need are set, hence the cast.
 */
const line = (id: string, template_name: string | null) =>
  ({
    id,
    statement: id,
    category: 'template',
    template_id: template_name ?? 'gone',
    template_name,
  }) as MemoryLine

it('adds, edits and removes a line, and keeps the text of a rejected one', async () => {
  const server = await connectStandIns()
  const toasts = watchToasts()
  const onOpenChange = openDialog()
  await press('Add memory')
  // Typing without a click relies on the editor taking the focus when it opens. The extra spaces
  // check the normalization.
  await userEvent.keyboard(' No   jargon {Control>}{Enter}{/Control}')
  await userEvent.click((await row('No jargon')).getByLabelText('Edit memory'))
  expect(sentBodies(server, 'POST', 'memory')).toEqual([
    { category: 'profile', statement: 'No jargon', template_id: null },
  ])
  // The text is still the initial one, so there is nothing to save.
  expect(screen.getByRole('button', { name: 'Save' })).toHaveProperty('disabled', true)
  await userEvent.keyboard(', ever')
  await press('Save')
  // The edit gave the line a new id, which the removal must use.
  await userEvent.click((await row('No jargon, ever')).getByLabelText('Delete memory'))
  await press('Remove')
  // The added line made four profile lines, and its removal brings the count back to 3.
  await screen.findByText('3 / 30')
  await press('Add memory')
  await userEvent.type(screen.getByLabelText('Memory text'), 'No jargon, ever')
  await press('Add')
  await waitFor(() => expect(toasts).toEqual([expect.stringMatching(/^You removed a memory/)]))
  // A rejected save disables the field for a while; afterwards it must have both its text and the
  // focus again.
  await waitFor(() => expect(document.activeElement).toHaveProperty('value', 'No jargon, ever'))
  await userEvent.keyboard('{Escape}')
  expect(screen.queryByLabelText('Memory text')).toBeNull()
  expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Add memory' }))
  // Escape closed the editor only, not the dialog around it.
  expect(onOpenChange).not.toHaveBeenCalled()
})

it('keeps a removed line away when an earlier read of the list answers late', async () => {
  const server = await connectStandIns()
  const { appConfig, setAppConfig } = useAppStore.getState()
  setAppConfig({ ...appConfig, ai_memory_enabled: true })
  const lines = [{ ...line('No jargon', null), category: 'profile' }]
  const answer = { method: 'GET', path: 'memory', status: 200, body: { lines } }
  // Serves the first read only, so that the reopened dialog gets the held answer set up below.
  server.fail({ ...answer, times: 1 })
  const { rerender } = renderPage(<MemoryDialog open onOpenChange={() => {}} />)
  await screen.findByText('No jargon')
  let release = () => {}
  // This answer still contains the line and waits for `release`, which stands for a slow read sent
  // before the removal.
  server.fail({ ...answer, heldUntil: new Promise<void>((resolve) => (release = resolve)) })
  // Closing and reopening mounts the query again, which starts the second read while the cached
  // line is already on screen.
  rerender(<MemoryDialog open={false} onOpenChange={() => {}} />)
  rerender(<MemoryDialog open onOpenChange={() => {}} />)
  await userEvent.click((await row('No jargon')).getByLabelText('Delete memory'))
  await press('Remove')
  await screen.findByText('0 / 30')
  release()
  // Leaves time for the released answer to arrive. Without the wait the check would pass before
  // the stale line had a chance to return.
  await sleep(100)
  expect(screen.queryByText('No jargon')).toBeNull()
})

it('blocks adding at the profile cap, and without a template', async () => {
  const server = await connectStandIns()
  // Thirty lines is exactly the profile cap.
  const lines = Array.from({ length: 30 }, (_, id) => ({ ...line(String(id), null), category: 'profile' }))
  server.fail({ path: 'memory', status: 200, body: { lines } })
  openDialog()
  expect(await screen.findByRole('button', { name: 'Add memory' })).toHaveProperty('disabled', true)
  await userEvent.click(screen.getByRole('tab', { name: 'Templates' }))
  await press('Add memory')
  await userEvent.keyboard('Short')
  // The text is valid, so the missing template alone keeps the button disabled.
  expect(screen.getByRole('button', { name: 'Add' })).toHaveProperty('disabled', true)
})

it.each([
  ['region_not_supported', false],
  ['overloaded', true],
])('shows a list request that failed with %s (retry: %s)', async (code, canRetry) => {
  // Both cases use status 403, so the code alone decides about Retry. Neither code has a text in
  // memory-rules, so the service's message is shown.
  const server = await connectStandIns()
  server.fail({ path: 'memory', status: 403, body: { error: { code, message: 'Not here.' } } })
  openDialog()
  await screen.findByText('Not here.')
  expect(!!screen.queryByText('Retry')).toBe(canRetry)
})

it('encodes the id, and treats status 0 as a network error', async () => {
  await connectStandIns()
  const request = vi
    .spyOn(getTransport(), 'request')
    .mockResolvedValue({ status: 0, json: async () => ({}) } as never)
  expect(await deleteMemoryLine('../a')).toMatchObject({ status_code: 500, error: { code: 'network_error' } })
  // The slash is encoded, so the id stays a single path segment.
  expect(request.mock.lastCall?.[0]).toMatch(/lines\/\.\.%2Fa$/)
})

it('groups by template name, with deleted templates last', () => {
  const { template } = groupMemoryLines([
    line('1', null),
    line('2', 'SOAP'),
    line('3', 'Diet'),
    line('4', 'SOAP'),
  ])
  // 'Diet' sorts before 'SOAP', whose two lines stay in input order, and the deleted template
  // comes last.
  expect(template.map(({ lines }) => lines.map(({ id }) => id))).toEqual([['3'], ['2', '4'], ['1']])
})
