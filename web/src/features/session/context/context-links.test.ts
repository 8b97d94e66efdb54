/*
 * Checks how links to a past session and an attachment change in the store and at the service. The
 * two service calls are mocked: they record each request in `sent` and refuse the action named in
 * `refused`. A test calls a handler, then compares the requests and their order, the store's
 * context and the messages shown. Each test starts with session "old" and attachment "scan"
 * linked.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { watchToasts } from '@/core/stand-ins.testing'
import { sessionOf } from '@/core/store'
import { loadSessionDetails, scribeService } from '@/features/recording/engine'
import { resetStore, setSession } from '../session.testing'
import {
  attachRecordToContext,
  handleRemoveAttachment,
  handleRemoveLinkedSession,
  handleReplaceAttachment,
  handleReplaceLinkedSession,
} from './context-links'

let sent: unknown[]
let refused: 'add' | 'remove' | null

const old = [{ session_id: 'old', date_epoch: 5 }]
const context = () => sessionOf('s1')?.session_context
let toasts: unknown[]

beforeEach(() => {
  toasts = watchToasts()
  resetStore()
  sent = []
  refused = null
  for (const action of ['add', 'remove'] as const)
    vi.spyOn(scribeService, `${action}SessionContext`).mockImplementation(async (request) => {
      // Recorded before the answer is chosen, so refused requests are in `sent` too.
      sent.push([action, request.context])
      const message = `Failed to ${action} session context, Network error.`
      // 1005 is not below 500, so the attachment code passes over this message and shows its
      // fallback text.
      return action === refused ? { ok: false, status_code: 1005, message } : { ok: true, status_code: 200 }
    })
  const patient_details = { oid: 'p1', username: 'Ravi', age: 40, biologicalSex: 'M' }
  setSession({ patient_details, session_context: { past_sessions: old, attachments: [{ id: 'scan' }] } })
})
afterEach(() => void vi.restoreAllMocks())

// The second call finds "new" already linked and returns false before it sends anything. The
// attachment stays, since a change is merged into the rest of the context.
it('replaces the linked session with a remove and an add, and sends nothing for the same one', async () => {
  const entry = { txn_id: 'new', created_at: '2026-03-05T10:00:00Z' }
  expect([
    await handleReplaceLinkedSession('s1', entry),
    await handleReplaceLinkedSession('s1', entry),
  ]).toEqual([true, false])
  expect(sent).toEqual([
    ['remove', { past_sessions: ['old'] }],
    ['add', { past_sessions: ['new'] }],
  ])
  expect(context()).toEqual({
    past_sessions: [{ session_id: 'new', date_epoch: 1_772_704_800 }],
    attachments: [{ id: 'scan' }],
  })
})

// A refused remove rolls back to "old" and no add follows. A refused add leaves nothing, because
// the service has dropped "old" by then. Either way there is exactly one message.
it.each([
  ['remove', old],
  ['add', []],
] as const)("shows the service's state when the %s of a link fails", async (action, left) => {
  refused = action
  await handleReplaceLinkedSession('s1', { txn_id: 'new' })
  expect([context()?.['past_sessions'], toasts]).toEqual([
    left,
    ['Failed to link session. Please try again.'],
  ])
})

it('keeps a link whose removal fails', async () => {
  refused = 'remove'
  await handleRemoveLinkedSession('s1', 'old')
  expect([context()?.['past_sessions'], toasts]).toEqual([
    old,
    ['Failed to unlink session. Please try again.'],
  ])
})

it('keeps a link that is being added when the session is opened again, and removes it only afterwards', async () => {
  // Replaced once the mocked add runs; calling it before that would do nothing and leave the add
  // waiting.
  let answer = () => {}
  vi.mocked(scribeService.addSessionContext).mockImplementation(async () => {
    await new Promise<void>((resolve) => (answer = resolve))
    sent.push('added')
    return { ok: true, status_code: 200 }
  })
  const linking = handleReplaceLinkedSession('s1', { txn_id: 'new' })
  // The remove of "old" goes first, so the add has to be awaited before it can be answered.
  await vi.waitFor(() => expect(scribeService.addSessionContext).toHaveBeenCalled())
  // The service still reports "old" while the add is pending, and loading that must not overwrite
  // the new link.
  const data = { user_status: 'init', documents: [], context: { past_sessions: old } }
  vi.spyOn(scribeService, 'getSessionDetails').mockResolvedValue({ ok: true, status_code: 200, data })
  await loadSessionDetails('s1')
  expect(context()?.['past_sessions']).toMatchObject([{ session_id: 'new' }])
  const removing = handleRemoveLinkedSession('s1', 'new')
  await Promise.resolve()
  answer()
  await Promise.all([linking, removing])
  // The first entry is the remove of "old". "added" is recorded when the add finishes, so this
  // order shows that the removal waited for it.
  expect(sent.slice(1)).toEqual(['added', ['remove', { past_sessions: ['new'] }]])
})

// "scan" is attached already, so the first call sends nothing. For the visit, the remove succeeds
// and the add is refused; its rollback leads to the empty state after the remove, not back to
// "scan".
it('replaces an attachment, and shows none when the new one is refused', async () => {
  expect(await handleReplaceAttachment('s1', { documentId: 'scan', name: '' })).toEqual({
    outcome: 'already_attached',
  })
  refused = 'add'
  const outcome = await handleReplaceAttachment('s1', { documentId: 'v1', visitId: 'v1', name: 'Visit' })
  expect(outcome).toEqual({ outcome: 'failed', message: "Couldn't add to context. Please try again." })
  expect(sent).toEqual([
    ['remove', { attachments: [{ id: 'scan', patient_oid: 'p1' }] }],
    ['add', { visits: [{ visit_id: 'v1' }] }],
  ])
  expect(context()).toEqual({ past_sessions: old, attachments: [], visits: [] })
})

// Changes to one session run one after another, so "right" finds "wrong" linked and removes it
// before it is added itself.
it('keeps only the latest of two quick choices', async () => {
  const attach = (documentId: string) => handleReplaceAttachment('s1', { documentId, name: documentId })
  const link = (txn_id: string) => handleReplaceLinkedSession('s1', { txn_id, created_at: '' })
  await Promise.all([attach('wrong'), attach('right'), link('wrong'), link('right')])
  expect(context()).toMatchObject({
    attachments: [{ id: 'right' }],
    past_sessions: [{ session_id: 'right' }],
  })
  expect(sent.slice(-2)).toEqual([
    ['remove', { past_sessions: ['wrong'] }],
    ['add', { past_sessions: ['right'] }],
  ])
})

it('says when a record takes the place of the earlier attachment', async () => {
  // Without this, "scan" would count as the earlier attachment and "mri" would get the longer
  // message too. "letter" then takes the place of "mri".
  await handleRemoveAttachment('s1')
  for (const name of ['mri', 'letter']) await attachRecordToContext('s1', { documentId: name, name })
  expect(toasts).toEqual(['Added to context', 'Added to context, in place of the earlier attachment'])
})
