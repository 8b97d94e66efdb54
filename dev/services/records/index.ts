/*
 * Joins the document and case routes with the trends, an empty appointment list and the upload
 * storage, all on one `RecordStore`. An upload is announced through the document routes, delivered
 * to the storage route, and then visible to the lists and trends. Storage is a service of its own
 * because it accepts any origin and identifies an upload by its form, not by a token.
 */
import { flagOf, rangeText } from '../sample/records/labs.ts'
import { empty, json, type Route, type Service } from '../service.ts'
import { caseRoutes } from './cases.ts'
import { documentRoutes, STORAGE_PATH } from './documents.ts'
import { belongsTo, guarded, RecordStore, refusal } from './store.ts'

export { RecordStore }

/** The records service with its care contexts, the vault's trends, and the storage that uploads go to. */
export function medicalRecords(store = new RecordStore()): Service[] {
  return [
    {
      name: 'records',
      routes: [
        ...documentRoutes(store),
        ...caseRoutes(store),
        trendRoute(store),
        // The sample clinic's appointments live in the realtime database.
        guarded('GET', '/dr/v1/appointment', () => json({ appointments: [] })),
      ],
      reset: () => store.reset(),
    },
    { name: 'records-storage', crossOrigin: 'any', routes: [storageRoute(store)] },
  ]
}

/** Such as "05 Mar'25". */
function displayTime(seconds: number): string {
  // The UTC string, such as "Wed, 05 Mar 2025 00:00:00 GMT", splits at its spaces into weekday,
  // day, month and year. The result doesn't depend on the machine's time zone.
  const [, day, month, year = ''] = new Date(seconds * 1000).toUTCString().split(' ')
  return `${day} ${month}'${year.slice(2)}`
}

/** The readings of one parameter in all of a patient's reports, the oldest first. */
const trendRoute = (store: RecordStore) =>
  guarded('GET', '/api/d/v1/parameters/:id', ({ params, url }, { workspaceId }) => {
    // The patient comes from the query here, not from "x-pt-id", but the workspace is still the
    // token's.
    const owner = { workspaceId, patientId: url.searchParams.get('p_oid') ?? '' }
    // A report without a date counts as 0 and so sorts first.
    const found = [...store.records.values()]
      .filter((record) => belongsTo(record, owner))
      .flatMap(({ id, date = 0, readings = [] }) =>
        readings.filter((reading) => reading.id === params['id']).map((reading) => ({ id, date, reading })),
      )
      .sort((a, b) => a.date - b.date)
    // Name and unit come from the oldest reading. If there is none, both are left out of the JSON
    // and `vitals_info` is empty.
    return json({
      name: found[0]?.reading.name,
      unit: found[0]?.reading.unit,
      vitals_info: found.map(({ id, date, reading }) => ({
        ...(typeof reading.value === 'number'
          ? { val: reading.value }
          : { val: null, val_string: reading.value }),
        date,
        display_time: displayTime(date),
        display_result: flagOf(reading),
        range: { low: reading.low, high: reading.high, display_text: rangeText(reading) },
        document_id: id,
      })),
    })
  })

const storageRoute = (store: RecordStore): Route => ({
  method: 'POST',
  path: STORAGE_PATH,
  async answer(request) {
    const denied = (message: string) => refusal(403, 'AccessDenied', message)
    const identity = ['authorization', 'auth', 'cookie', 'x-pt-id'].filter((name) => request.headers[name])
    if (identity.length > 0) return denied(`Leave out the header ${identity.join(', ')}.`)
    const form = await request.form()
    const [id, place, file] = [form.get('key') as string, Number(form.get('place')), form.get('file')]
    const upload = store.uploads.get(id)
    if (!upload || !(file instanceof Blob)) return denied('The form is unknown, or holds no file.')
    // A place that was never declared has the size undefined, which equals no file size, so this
    // also keeps files out of undeclared slots.
    if (file.size !== upload.sizes[place]) return denied('The file is not of the declared size.')

    const { record, sizes } = upload
    const type = file.type === 'application/pdf' ? 'PDF' : 'IMG'
    record.files[place] = { type, contentType: file.type, bytes: new Uint8Array(await file.arrayBuffer()) }
    // Files may arrive in any order. If place 1 of two comes first, `record.files` has a hole at
    // 0, which `every` on that array would skip. Going through `sizes` checks each declared place.
    if (sizes.every((_, index) => record.files[index])) {
      // Once the draft is gone, its forms are refused as unknown, so a finished record can't be
      // changed through them.
      store.uploads.delete(id)
      store.add(record)
    }
    return empty()
  },
})
