/*
 * Tests the parts of the queue that need no database: parsing the configuration, choosing default
 * queues, planning queries and merging their results. The list is fed plain objects with an `id`
 * and a `data` method in place of Firestore documents.
 */
import { describe, expect, it } from 'vitest'
import { AppointmentList, type AppointmentFilter } from './appointment-list'
import { toBusinessConfig } from './business-config'
import { defaultQueueIds, toQueueDefinitions } from './queue-config'
import { planAppointmentQuery } from './watch-appointments'

it('reads doctors with either form of name, or none', () => {
  // Id 1 occurs twice: the later name replaces "Old", but the doctor stays first. Numeric ids
  // become text.
  const { doctors } = toBusinessConfig({
    clinics: [],
    doctors: [
      { id: 1, personal: { name: { f: 'Old' } } },
      { id: 2, personal: { f: 'Neel', l: 'Sample' } },
      { id: 3 },
      { id: 1, personal: { name: { f: 'Asha', l: 'Sample' } } },
    ],
  })
  expect(doctors.map(({ id, name }) => `${id} ${name}`)).toEqual([
    '1 Asha Sample',
    '2 Neel Sample',
    '3 Unnamed doctor',
  ])
})

it('skips a clinic without a name, and refuses a configuration without its list', () => {
  const { clinics } = toBusinessConfig({ clinics: [null, { id: 1 }, { id: 2, name: 'North', doctors: [7] }] })
  expect(clinics).toEqual([{ id: '2', name: 'North', doctorIds: ['7'] }])
  expect(() => toBusinessConfig({})).toThrow('no clinics')
  expect(() => toQueueDefinitions({})).toThrow('no queues')
})

// In order: the text "true" does not enable a queue, so "booked" wins by preference; an enabled
// queue beats a preferred one; entries without a name or id are dropped, and then the first
// configured queue wins, not the first by alphabet.
it.each([
  [[{ id: 'others' }, { id: 'booked', scribe_enable: 'true' }], ['booked']],
  [[{ id: 'checkin' }, { id: 7, scribe_enable: true }], ['7']],
  [[{ id: 'checkin', name: '' }, { id: null }, { id: 'b' }, { id: 'a' }], ['b']],
  [[], []],
])('chooses the default among the queues %j', (queues, ids) => {
  const definitions = toQueueDefinitions({ queues: queues.map((queue) => ({ name: 'Queue', ...queue })) })
  expect(defaultQueueIds(definitions)).toEqual(ids)
})

// With 3 statuses a query takes 30 / 3 = 10 doctors, so three queries take 30. Filtering by doctor
// alone reaches 3 × 30 = 90. More than 30 statuses never fit into a query.
it.each([
  [3, 30, 'status-and-doctor'],
  [3, 31, 'doctor-only'],
  [3, 91, 'unfiltered'],
  [1, 90, 'status-and-doctor'],
  [31, 1, 'doctor-only'],
])('plans %i statuses and %i doctors as %s', (statuses, doctors, plan) => {
  expect(planAppointmentQuery(statuses, doctors)).toBe(plan)
})

describe('the merged list', () => {
  const filter: AppointmentFilter = {
    workspaceId: 'w',
    ownOid: 'd',
    doctors: ['d', 'e'],
    statuses: ['BK', 'CK'],
    sortOrders: [],
    dayStart: 0,
  }
  const document = (id: string, fields: object = {}) => ({
    id,
    data: () => ({ status: 'BK', doctor_oid: 'd', full_date: 1, ...fields }),
  })

  it('filters and sorts across queries, with missing values last', () => {
    const sortOrders = [{ sort_field: 'visit_checkin', ascending_order: false }]
    const list = new AppointmentList({ ...filter, sortOrders })
    // The second query delivers first, which must not matter. "x" has a doctor outside the filter
    // and "y" a status outside it; 9 precedes 5 in descending order, and "a" has no value.
    list.update(1, ['c', 'x'], [document('c', { visit_checkin: 9 }), document('x', { doctor_oid: 'other' })])
    list.update(
      0,
      ['a', 'b', 'y'],
      [document('a'), document('b', { visit_checkin: 5 }), document('y', { status: 'CM' })],
    )
    expect(list.read().map(({ id }) => id)).toEqual(['c', 'b', 'a'])
  })

  it.each([
    { status: 'CK' },
    { patient_oid: 'p2' },
    { doctor_oid: 'e' },
    { mode: 'tele' },
    { vc_meta: { meet_link: 'link' } },
    { aid: 'e2' },
    { partner_meta: { conversation_id: 'c2' } },
    { meta_data: { scribe_sessions: { d: [{ txn_id: 's1' }] } } },
  ])('replaces only the appointment that gets %j', (change) => {
    const list = new AppointmentList(filter)
    list.update(0, ['a', 'b'], [document('a'), document('b')])
    const before = list.read()
    list.update(0, ['a', 'b'], [document('b', { last_action: 'note' })])
    // Identity matters: `useAppointments` skips a render when it receives the same array again. A
    // change to `last_action` alone must therefore return the old one.
    expect(list.read()).toBe(before)

    list.update(0, ['a', 'b'], [document('b', change)])
    // "a" is listed but not among the changed documents, so its object must be kept.
    expect(list.read().map((one, index) => one === before[index])).toEqual([true, false])
  })
})
