/*
 * Serves searches over the clinical sample lists and suggestions based on them. Every route goes
 * through one helper that checks the access token and wraps the result as JSON, so a handler just
 * returns plain data. The lists are built when their modules load and are only read here.
 */
import { json, problem, type Route, type Service, type ServiceRequest } from '../service.ts'
import { isExpired, tokenOf } from '../sign-in/tokens.ts'
import { search } from './entries.ts'
import { medicines, substances } from './medicines.ts'
import { memorySuggestions, referralDoctors, type MemoryQuery } from './suggestions.ts'
import {
  allergens,
  diagnoses,
  labReadings,
  labTests,
  procedures,
  propertyGroupsOf,
  symptoms,
} from './terms.ts'

const param = ({ url }: ServiceRequest, name: string) => url.searchParams.get(name) ?? ''

/**
 * A missing or non-numeric limit becomes 0 or NaN, both falsy, so 8 applies; limit=0 gives 8 too.
 * An empty q finds nothing.
 */
const found = <T extends { name: string }>(entries: T[], request: ServiceRequest) =>
  search(entries, param(request, 'q'), Number(param(request, 'limit')) || 8)

/**
 * body runs only after the token check, so handlers need no check of their own.
 */
function route(method: Route['method'], path: string, body: (request: ServiceRequest) => unknown): Route {
  return {
    method,
    path,
    answer(request) {
      const token = tokenOf(request)
      if (!token || isExpired(token)) return problem(401, 'token_expired', 'Send a valid access token.')
      return json(body(request))
    },
  }
}

/** The clinical catalogue, and the voice API's doctor and memory suggestions, which are drawn from it. */
export function medicalDatabase(): Service {
  // Each key is the last part of a path: labReadings is served at /mdb/v1/inv-readings. A new
  // entry here adds a route.
  const lists = {
    'inv-readings': labReadings,
    procedures,
    diagnoses,
    allergies: allergens,
    drugs: substances,
  }
  return {
    name: 'medical-database',
    routes: [
      ...Object.entries(lists).map(([path, entries]) =>
        route('GET', `/mdb/v1/${path}`, (request) => found(entries, request)),
      ),
      route('GET', '/mdb/v1/drugs-and-labs', (request) =>
        param(request, 's_type') === 'lab'
          ? { drugs: [], lab_tests: found(labTests, request) }
          : { drugs: found(medicines, request), lab_tests: [] },
      ),
      route('GET', '/mdb/v1/sym-and-diag', (request) => ({
        symptoms: found(symptoms, request),
        diagnoses: found(diagnoses, request),
      })),
      route('GET', '/mdb/v1/sym-and-diag/properties', (request) => {
        // A parameter that is left out adds an empty string, which matches no id:
        // symptoms=sx-fever alone gives ['sx-fever', ''].
        const ids = `${param(request, 'symptoms')},${param(request, 'diagnoses')}`.split(',')
        return [...symptoms, ...diagnoses]
          .filter(({ id }) => ids.includes(id))
          .map(({ id }) => ({ id, propertyGroup: propertyGroupsOf(id) }))
      }),
      route('POST', '/mdb/v1/drug-details', (request) => {
        // The answer is an object keyed by medicine id. Unknown ids are left out of it rather than
        // refused.
        const { medicine_ids = [] } = request.json() as { medicine_ids?: string[] }
        const known = medicines.filter(({ id }) => medicine_ids.includes(id))
        return Object.fromEntries(known.map((medicine) => [medicine.id, medicine]))
      }),
      route('GET', '/voice/api/v1/doctors/suggest', (request) => {
        // An empty specialization keeps all doctors, but an empty name still gives no result,
        // because search needs a query.
        const specialization = param(request, 'specialization')
        const doctors = referralDoctors.filter(
          (doctor) => !specialization || doctor.specialization === specialization,
        )
        return { doctors: search(doctors, param(request, 'name'), 8) }
      }),
      route('POST', '/voice/api/v1/memory/suggest', (request) =>
        memorySuggestions(request.json() as MemoryQuery),
      ),
    ],
  }
}
