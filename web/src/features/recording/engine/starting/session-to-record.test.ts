/*
 * Checks as a table which session a start picks. Each row fills an emptied store with named
 * sessions, oldest first, and hands the store's entries to the choice together with the start. The
 * result is flattened into one string, so that a row can tell a reused session from a renewed one
 * and from none at all.
 */
import { expect, it } from 'vitest'
import { useAppStore, type SessionContent } from '@/core/store'
import { sessionToRecord, type Start } from './session-to-record'

const HOUR = 3_600_000
const hoursFromNow = (hours: number) => new Date(Date.now() + hours * HOUR).toISOString()

/**
 * The base of the other sessions: created now, never recorded, and of appointment 'a1', which the
 * cards ask for. Each variant overrides just what should change the choice.
 */
const TODAY = { created_at: hoursFromNow(0), additional_data: { a_id: 'a1' }, user_status: 'init' }
/**
 * Even the status 'unpublished' counts as having been published, so such a session no longer
 * waits.
 */
const published = { publish: { emr_webhook: { status: 'unpublished' } } }
const patientNamed = (oid: string) => ({ oid, username: oid, age: 40, biologicalSex: 'F' })
const changed = (fields: object) => ({ ...TODAY, ...fields }) as Partial<SessionContent>

/**
 * 'being created' has no creation time yet; without a date it can't be too old, so it needs no
 * renewal.
 */
const SESSIONS = {
  waiting: TODAY,
  'being created': changed({ created_at: '', user_status: '' }),
  "yesterday's": changed({ created_at: hoursFromNow(-24) }),
  expired: changed({ expires_at: hoursFromNow(-1) }),
  recorded: changed({ phase: 'output', user_status: 'commit' }),
  'recorded elsewhere': changed({ user_status: 'recording_started' }),
  'cancelled elsewhere': changed({ user_status: 'cancelled' }),
  published: changed({ documents: [published] }),
  "Meera's": changed({ patient_details: patientNamed('Meera') }),
  "another appointment's": changed({ additional_data: { a_id: 'a2' } }),
}
type Name = keyof typeof SESSIONS

const button = (sessionId: Name): Start => ({ by: 'button', sessionId })
/**
 * An empty id matches no session, so the shortcut gets a new one even while another waits.
 */
const shortcut = (sessionId: Name | ''): Start => ({ by: 'shortcut', sessionId })
/**
 * Without a `patientOid` the appointment alone decides; with one, the session's patient must match
 * too.
 */
const card = (patientOid?: string): Start => ({ by: 'appointment', appointmentId: 'a1', patientOid })

/** The start, the sessions that the page knows, and what is recorded: a session, a new one in its place, or a new one. */
it.each<[Start, Name[], Name | `in place of ${Name}` | 'new']>([
  [button('waiting'), ['waiting', "Meera's"], 'waiting'],
  [button('published'), ['published'], 'published'],
  [button("yesterday's"), ["yesterday's", 'waiting'], "in place of yesterday's"],
  [button('expired'), ['expired'], 'in place of expired'],

  [card(), ['waiting', "another appointment's"], 'waiting'],
  [card(), ['being created'], 'being created'],
  [card(), ['waiting', "yesterday's"], 'waiting'],
  [card(), ["yesterday's"], "in place of yesterday's"],
  [card(), ['expired'], 'in place of expired'],
  [card(), ['recorded', 'recorded elsewhere', 'cancelled elsewhere', 'published'], 'new'],
  [card('Meera'), ["Meera's", 'waiting'], "Meera's"],
  [card('Ravi'), ["Meera's", 'waiting'], 'new'],

  [shortcut('waiting'), ['waiting'], 'waiting'],
  [shortcut("Meera's"), ['waiting', "Meera's"], "Meera's"],
  [shortcut(''), ['waiting'], 'new'],
  [shortcut("yesterday's"), ["yesterday's"], 'new'],
  [shortcut('expired'), ['expired'], 'new'],
  [shortcut('recorded'), ['recorded', 'waiting'], 'new'],
  [shortcut('published'), ['published'], 'new'],
])('%o with %o records %s', (start, names, expected) => {
  const { setSessionV2Content } = useAppStore.getState()
  // Sessions left from an earlier row would otherwise be candidates in this one.
  useAppStore.setState({ sessionV2ContentById: {} })
  for (const name of names) setSessionV2Content(name, SESSIONS[name])
  // The entries keep the order of insertion, which stands for age. With 'waiting' before
  // "yesterday's", a card finds both, passes over the last because it needs renewal, and takes
  // 'waiting'.
  const chosen = sessionToRecord(start, Object.entries(useAppStore.getState().sessionV2ContentById))
  expect(chosen ? (chosen.needsRenewal ? 'in place of ' : '') + chosen.sessionId : 'new').toBe(expected)
})
