/*
 * Lists, describes, uploads, changes and deletes a patient's documents. A POST stores no document
 * yet: it puts a draft with the declared file sizes into `store.uploads` and returns one form for
 * each file. The storage route in index.ts fills the draft and moves it to `store.records` when
 * the last file is there, and only then do the routes here find it. Reading answers carry the
 * files themselves as data URLs.
 */
import type { SampleFile } from '../sample/records/files.ts'
import { flagOf, rangeText } from '../sample/records/labs.ts'
import { empty, json, type Route } from '../service.ts'
import { belongsTo, guarded, guardedRow, type RecordStore, type StoredRecord } from './store.ts'

const DOCS = '/mr/api/v1/docs'
export const STORAGE_PATH = '/storage/records'

/**
 * The short names of the wire. PATCH copies `dt` to the type, `dd_e` to the date in epoch seconds,
 * `tg` to the tags and `ndhm` to `isAbhaLinked`.
 */
interface RecordFields {
  dt?: string
  dd_e?: number
  tg?: string[]
  cases?: string[]
  ndhm?: boolean
}

interface UploadItem extends RecordFields {
  document_id: string
  title?: string
  files: { file_size: number }[]
}

/** The viewer rejects plain HTTP, and no browser trusts this server's certificate, so links are data URLs. */
const linkTo = ({ contentType, bytes }: SampleFile) =>
  `data:${contentType};base64,${Buffer.from(bytes).toString('base64')}`

/**
 * In bytes before encoding. Base64 adds a third, so a picture at the limit puts about 267,000
 * characters into its list item.
 */
const LARGEST_THUMBNAIL = 200_000

/**
 * A record can hold files of several types, but an item names one: the preferred type if a file
 * has it, otherwise the type of the first file. Fields that are undefined, such as the vitals of a
 * record without readings, drop out of the JSON.
 */
function listItem(record: StoredRecord, preferredType: string | undefined) {
  const { files, readings } = record
  const picture = files.find(({ type, bytes }) => type === 'IMG' && bytes.length <= LARGEST_THUMBNAIL)
  return {
    document_id: record.id,
    document_type: record.type,
    source: record.source,
    file_type: (files.find(({ type }) => type === preferredType) ?? files[0])?.type,
    upload_date: record.uploadedAt,
    u_at: record.updatedAt,
    patient_id: record.patientId,
    cases: record.cases,
    total_vitals: readings?.length,
    out_of_range_vitals: readings?.filter((one) => ['High', 'Low'].includes(flagOf(one))).length,
    metadata: {
      title: record.title,
      document_date: record.date,
      thumbnail: picture && linkTo(picture),
      tags: record.tags,
      auto_tags: readings ? ['1'] : [],
      abha: record.isAbhaLinked ? { link_status: 'LINKED' } : undefined,
    },
  }
}

/**
 * Without readings or a bundle, `smart_report` and `fhir` are undefined and are left out of the
 * JSON.
 */
const description = (record: StoredRecord) => ({
  document_type: record.type,
  document_date_epoch: record.date,
  source: record.source,
  tags: record.tags,
  files: record.files.map((file) => ({ asset_url: linkTo(file), file_type: file.type })),
  smart_report: record.readings && {
    verified: record.readings.map((reading) => ({
      name: reading.name,
      value: reading.value,
      unit: reading.unit,
      range: rangeText(reading),
      status: flagOf(reading),
      nalvo_id: reading.id,
    })),
    unverified: [],
  },
  fhir: record.bundle && { prescription: record.bundle },
})

export const documentRoutes = (store: RecordStore): Route[] => [
  guarded('GET', DOCS, ({ url }, owner) => {
    const { rows, next_token } = store.page(store.records, owner, url)
    // Stored types are upper case, so "pdf" has to become "PDF" to match.
    const preferredType = url.searchParams.get('preference_type')?.toUpperCase()
    const items = rows.map((record) => ({ record: { item: listItem(record, preferredType) } }))
    return json({ items, next_token, source_refreshed_at: store.refreshedAt })
  }),
  guarded('GET', `${DOCS}/refresh`, () => {
    store.refreshedAt = store.now()
    return json({ message: 'Refresh started' })
  }),
  guarded('POST', DOCS, (request, owner) => {
    const { batch_request } = request.json() as { batch_request: UploadItem[] }
    // Each document gets its own result. An id that belongs to another owner yields
    // `error_details`, while the others in the batch still get their forms.
    const batch_response = batch_request.map(({ document_id: id, files, title, dt, dd_e, tg, cases }) => {
      const known = store.records.get(id)
      if (known && !belongsTo(known, owner))
        return { document_id: id, error_details: { code: 'DUPLICATE_ID', message: 'This id is taken.' } }
      // A second request for the same id replaces the draft, along with any files that had arrived
      // for it.
      store.uploads.set(id, {
        record: {
          ...owner,
          id,
          title,
          type: dt ?? '',
          date: dd_e,
          tags: tg ?? [],
          cases: cases ?? [],
          files: [],
        },
        sizes: files.map((file) => file.file_size),
      })
      // `place` ties a file to its declared size: two files get "0" and "1". The storage route
      // reads both fields back to find the draft and the slot.
      const forms = files.map((_, place) => ({
        url: request.origin + STORAGE_PATH,
        fields: { key: id, place: String(place) },
      }))
      return { document_id: id, forms }
    })
    return json({ error: false, batch_response })
  }),
  guardedRow('GET', `${DOCS}/:id`, store.records, (record) => json(description(record))),
  guardedRow('PATCH', `${DOCS}/:id`, store.records, (record, request) => {
    const { dt, dd_e, tg, cases, ndhm } = request.json() as RecordFields
    // With `??`, a missing or null field keeps the old value, while an empty string or an empty
    // list replaces it.
    record.type = dt ?? record.type
    record.date = dd_e ?? record.date
    record.tags = tg ?? record.tags
    record.cases = cases ?? record.cases
    record.isAbhaLinked = ndhm ?? record.isAbhaLinked
    record.updatedAt = store.now()
    return empty()
  }),
  guardedRow('DELETE', `${DOCS}/:id`, store.records, (record) => {
    store.records.delete(record.id)
    return empty()
  }),
]
