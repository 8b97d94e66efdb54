/*
 * Builds the requests to the medical catalogue and hands them to `callCatalogue`, which sends
 * them. Most of the functions here come from `search`, which takes a path, a failure text and a
 * reader of the answer, and returns a function of the query, the caller and optional filters. The
 * two fetches at the end call `callCatalogue` directly, because they send ids and not a search
 * text. No state is kept here, so a caller passes its own doctor id and abort signal with every
 * request.
 */
import { callCatalogue, mdbUrl } from './call'
import { recordOf, recordsOf } from '@common/outside-data.ts'

interface Caller {
  flavour?: string
  /** The signed-in doctor's id, when it is known. */
  docid?: string | undefined
  signal?: AbortSignal | undefined
}

interface SearchRequest extends Caller {
  q: string
  limit?: number
}

const callerQuery = ({ flavour = 'dw', docid }: Caller) => ({ flavour, docid })

function search<T>(spec: {
  path: string
  action: string
  failureText: string
  read: (body: unknown) => T
  limit?: number
  quietAbort?: boolean
}) {
  // The limit is the caller's, then the catalogue's own, then 8: an allergy search without a limit
  // asks for 5, a procedure search for 8. Filters are spread after `q` and `limit` but before the
  // caller's fields, so a filter can't replace `flavour` or `docid`.
  return (request: SearchRequest, filters: Record<string, string> = {}) =>
    callCatalogue({
      ...spec,
      url: mdbUrl(spec.path),
      query: { q: request.q, limit: request.limit ?? spec.limit ?? 8, ...filters, ...callerQuery(request) },
      init: { signal: request.signal ?? null },
      extra: { action: spec.action, query: request.q },
    })
}

const drugsAndLabs = search({
  path: '/v1/drugs-and-labs',
  action: 'drugs_and_labs',
  failureText: 'Failed to search drugs',
  quietAbort: true,
  read: (body) => ({
    drugs: recordsOf(recordOf(body).drugs),
    lab_tests: recordsOf(recordOf(body).lab_tests),
  }),
})

/**
 * The two options are taken out of the request because they travel as filters, which hold only
 * strings: `show_custom: false` is sent as 'false'.
 */
export function searchDrugsAndLabs({
  show_custom = true,
  s_type = 'drug',
  ...request
}: SearchRequest & { show_custom?: boolean; s_type?: 'drug' | 'lab' }) {
  return drugsAndLabs(request, { show_custom: String(show_custom), s_type })
}

/** Lab readings, with their units. */
export const searchLabTests = search({
  path: '/v1/inv-readings',
  action: 'inv_readings',
  failureText: 'Failed to search lab tests',
  read: recordsOf,
})

export const searchProcedures = search({
  path: '/v1/procedures',
  action: 'procedures',
  failureText: 'Failed to search procedures',
  read: recordsOf,
})

export const searchSymptomsAndDiagnoses = search({
  path: '/v1/sym-and-diag',
  action: 'sym_and_diag',
  failureText: 'Failed to search diagnoses',
  read: (body) => ({
    symptoms: recordsOf(recordOf(body).symptoms),
    diagnoses: recordsOf(recordOf(body).diagnoses),
  }),
})

export const searchDiagnoses = search({
  path: '/v1/diagnoses',
  action: 'diagnoses',
  failureText: 'Failed to search diagnoses',
  // The answer may be the bare list or an object with the list under `diagnoses`.
  read: (body) => recordsOf(Array.isArray(body) ? body : recordOf(body).diagnoses),
})

export const searchAllergies = search({
  path: '/v1/allergies',
  action: 'allergies',
  failureText: 'Failed to search allergies',
  limit: 5,
  quietAbort: true,
  read: recordsOf,
})

export const searchDrugs = search({
  path: '/v1/drugs',
  action: 'drugs',
  failureText: 'Failed to search drugs',
  limit: 5,
  quietAbort: true,
  read: recordsOf,
})

/** The details that can be recorded for coded symptoms and diagnoses. */
export function fetchProperties(request: Caller & { symptoms?: string[]; diagnoses?: string[] }) {
  // Several ids go out as one parameter: ['a', 'b'] becomes 'a,b', and a missing list becomes an
  // empty string. An id must therefore not contain a comma.
  const diagnoses = (request.diagnoses ?? []).join(',')
  return callCatalogue({
    url: mdbUrl('/v1/sym-and-diag/properties'),
    query: { symptoms: (request.symptoms ?? []).join(','), diagnoses, ...callerQuery(request) },
    init: { signal: request.signal ?? null },
    read: recordsOf,
    failureText: 'Failed to load diagnosis properties',
    extra: { action: 'sym_and_diag_properties', diagnoses },
  })
}

/** The data is keyed by medicine id. */
export function fetchDrugDetails(request: Caller & { ids: string[] }) {
  // The caller goes in the query and the ids in the body. The body is JSON but labelled as plain
  // text, a type that doesn't by itself make a browser send a preflight request to another origin.
  return callCatalogue({
    url: mdbUrl('/v1/drug-details'),
    query: callerQuery(request),
    init: {
      method: 'POST',
      headers: { 'Content-Type': 'text/plain;charset=UTF-8' },
      body: JSON.stringify({ medicine_ids: request.ids }),
      signal: request.signal ?? null,
    },
    read: recordOf,
    failureText: 'Failed to fetch drug details',
    extra: { action: 'drug_details', count: request.ids.length },
  })
}
