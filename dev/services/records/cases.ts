/*
 * Lists, creates, changes and deletes a patient's cases in the shared `RecordStore`. Each change
 * takes its time from `store.now()`, which strictly increases, so a client that asks for rows
 * after its last known time also gets the latest change. For that reason a deleted case stays in
 * the map and is listed with status "D".
 */
import type { SampleCase } from '../sample/records/index.ts'
import { empty, json, type Route } from '../service.ts'
import { belongsTo, guarded, guardedRow, refusal, type RecordStore, type StoredCase } from './store.ts'

const CASES = '/mr/api/v1/cases'

type CaseFields = Pick<SampleCase, 'id' | 'display_name' | 'type' | 'occurred_at'>

const toWire = ({ id, isDeleted, updatedAt, createdAt, display_name, type, occurred_at }: StoredCase) => ({
  id,
  status: isDeleted ? 'D' : 'A',
  updated_at: updatedAt,
  item: { display_name, type, created_at: createdAt, occurred_at },
})

export const caseRoutes = (store: RecordStore): Route[] => [
  guarded('GET', CASES, ({ url }, owner) => {
    const { rows, next_token } = store.page(store.cases, owner, url)
    return json({ cases: rows.map(toWire), next_token })
  }),
  guarded('POST', CASES, (request, owner) => {
    const fields = request.json() as CaseFields
    if (!fields.id || !fields.display_name)
      return refusal(400, 'BAD_REQUEST', 'Give an id and a display_name.')
    const known = store.cases.get(fields.id)
    if (known && !belongsTo(known, owner)) return refusal(409, 'DUPLICATE_ID', 'This id is taken.')
    const now = store.now()
    // `owner` comes after `fields`, so the body can't assign the case to someone else. Posting an
    // owner's existing id replaces the whole row, including its creation time.
    const created = { ...fields, ...owner, createdAt: now, updatedAt: now }
    store.cases.set(fields.id, created)
    return json(toWire(created), 201)
  }),
  guardedRow('PATCH', `${CASES}/:id`, store.cases, (one, request) => {
    // Only these three fields are taken from the merged object, so a patch can't change the id or
    // the owner.
    const { display_name, type, occurred_at } = { ...one, ...(request.json() as Partial<CaseFields>) }
    Object.assign(one, { display_name, type, occurred_at, updatedAt: store.now() })
    return empty()
  }),
  guardedRow('DELETE', `${CASES}/:id`, store.cases, (one) => {
    Object.assign(one, { isDeleted: true, updatedAt: store.now() })
    for (const record of store.records.values()) record.cases = record.cases.filter((id) => id !== one.id)
    return empty()
  }),
]
