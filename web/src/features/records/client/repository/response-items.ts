/** Reads the items of the records service's lists. What is read here is cached, so a wrong type would stay. */
import { fieldNumber, fieldText, recordOf, textsOf } from '@common/outside-data.ts'
import type { CaseRecord, MedicalRecord } from '../types'

/**
 * Makes empty text undefined, so that later `??` fallbacks treat it like a missing field.
 */
const textOrNone = (value: unknown) => fieldText(value) || undefined

/**
 * Fields are copied one by one, so others never reach the cache. `document_id` may come out empty;
 * `fetchDocumentsFromNetwork` skips such items.
 */
export function toMedicalRecord(value: unknown): MedicalRecord {
  const item = recordOf(value)
  const metadata = recordOf(item['metadata'])
  const { cases } = item
  // Absent tags stay undefined while an empty array stays an array, so `mergeRecord` can pass the
  // difference on.
  const { tags, auto_tags, abha } = metadata
  return {
    document_id: fieldText(item['document_id']),
    document_type: textOrNone(item['document_type']),
    source: textOrNone(item['source']),
    file_type: textOrNone(item['file_type']),
    upload_date: fieldNumber(item['upload_date']),
    u_at: fieldNumber(item['u_at']),
    patient_id: textOrNone(item['patient_id']),
    cases: cases ? textsOf(cases) : undefined,
    total_vitals: fieldNumber(item['total_vitals']),
    out_of_range_vitals: fieldNumber(item['out_of_range_vitals']),
    metadata: {
      title: textOrNone(metadata['title']),
      document_date: fieldNumber(metadata['document_date']),
      thumbnail: textOrNone(metadata['thumbnail']),
      tags: tags ? textsOf(tags) : undefined,
      auto_tags: auto_tags ? textsOf(auto_tags) : undefined,
      abha: recordOf(abha),
    },
  }
}

/**
 * Takes the whole list entry, since the id, owner and status sit beside the nested `item`;
 * `toMedicalRecord` is given the inner item instead. Missing fields don't throw here, so an entry
 * without an id has to be handled by the caller.
 */
export function toCaseRecord(value: unknown): CaseRecord {
  const entry = recordOf(value)
  const item = recordOf(entry['item'])
  return {
    id: fieldText(entry['id']),
    oid: textOrNone(entry['oid']),
    status: textOrNone(entry['status']),
    updated_at: fieldNumber(entry['updated_at']),
    item: {
      display_name: textOrNone(item['display_name']),
      type: textOrNone(item['type']),
      created_at: fieldNumber(item['created_at']),
      occurred_at: fieldNumber(item['occurred_at']),
    },
  }
}
