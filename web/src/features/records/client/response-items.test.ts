// @vitest-environment node
import { expect, it } from 'vitest'
import { toCaseRecord, toMedicalRecord } from './repository/response-items'

// Numbers become strings, the text '1770000000' becomes a number, and null tags become undefined.
// Even input that isn't an object yields an item instead of throwing.
it('reads items whose fields are missing or of another type', () => {
  const record = { document_id: 5, document_type: 7, metadata: { document_date: '1770000000', tags: null } }
  expect(toMedicalRecord(record)).toMatchObject({
    document_id: '5',
    document_type: '7',
    metadata: { document_date: 1_770_000_000, tags: undefined },
  })
  expect(toCaseRecord({ id: 1, item: { type: 2 } })).toMatchObject({ id: '1', item: { type: '2' } })
  expect([toMedicalRecord(null).document_id, toCaseRecord('x').id]).toEqual(['', ''])
})
