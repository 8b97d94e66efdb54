/*
 * Keeps patients in memory and answers requests to search, list, create, change and delete them.
 * Every request first passes the token check in route, which narrows the list to the caller's
 * workspace. Routes for a single patient also look up :oid in that narrowed list, so a patient of
 * another workspace gives 404. The narrowed list is a new array but holds the same objects, so
 * changing a patient there changes the directory.
 */
import { parsePhoneNumberFromString } from 'libphonenumber-js'
import { directoryRecords } from '../sample/patients.ts'
import { json, type Route, type Service, type ServiceResponse, type ServiceRequest } from '../service.ts'
import { doctorOf, isExpired, tokenOf } from '../sign-in/tokens.ts'

interface Patient {
  oid: string
  wid: string
  fln?: string
  mobile?: string
  username?: string
  arc?: boolean
  [field: string]: unknown
}

type Answer = (request: ServiceRequest, own: Patient[], wid: string) => ServiceResponse

const BASE = '/profiles/v1/patient'
const MAX_BULK = 200

const refuse = (status: number, error: string) => json({ error }, status)
const now = () => Math.floor(Date.now() / 1000)
const numberIn = ({ url }: ServiceRequest, name: string, fallback: number) =>
  Number(url.searchParams.get(name) ?? fallback)

/** The patient directory. A doctor sees the patients of their own workspace only. */
export function patientDirectory(): Service {
  let patients: Patient[] = directoryRecords()
  let created = 0

  const route = (method: Route['method'], path: string, answer: Answer): Route => ({
    method,
    path: BASE + path,
    answer(request) {
      const token = tokenOf(request)
      if (!token || isExpired(token)) return refuse(401, 'Send a valid access token.')
      const { workspaceId } = doctorOf(token)
      const own = patients.filter(({ wid }) => wid === workspaceId)
      return answer(request, own, workspaceId)
    },
  })
  const patientRoute = (
    method: Route['method'],
    path: string,
    answer: (patient: Patient, request: ServiceRequest, own: Patient[]) => ServiceResponse,
  ) =>
    route(method, `/:oid${path}`, (request, own) => {
      const patient = own.find(({ oid }) => oid === request.params['oid'])
      return patient ? answer(patient, request, own) : refuse(404, 'There is no such patient.')
    })

  return {
    name: 'patients',
    routes: [
      route('GET', '/search', search),
      route('GET', '/bulk', ({ url }, own) => {
        // Without oid_list the answer is an empty list. Unknown ids are left out, and the result
        // follows the directory's order, not the order asked for.
        const oids = url.searchParams.get('oid_list')?.split(',') ?? []
        if (oids.length > MAX_BULK) return refuse(414, `Ask for at most ${MAX_BULK} patients at once.`)
        return json(own.filter(({ oid }) => oids.includes(oid)))
      }),
      route('GET', '/by-mobile', ({ url }, own) =>
        json(own.filter(({ mobile }) => mobile === url.searchParams.get('mob'))),
      ),
      route('GET', '/minified', (request, own) => {
        // Pages count from 1: page=2 with limit=100 returns the entries at index 100 to 199.
        const [page, limit] = [numberIn(request, 'page', 1), numberIn(request, 'limit', 100)]
        return json({ data: own.slice((page - 1) * limit, page * limit) })
      }),
      route('GET', '/:username/username', ({ params }, own) =>
        json(own.filter(({ username }) => username === params['username'])),
      ),
      route('POST', '', (request, own, wid) => {
        const fields = fieldsOf(request)
        if (!fields.fln || !fields['gen']) return refuse(400, 'A patient needs a name and a gender.')
        if (isUhidTaken(fields, own)) return uhidConflict
        // The first patient created gets 820000000000001. The number is well below the largest
        // safe integer, so the string is exact.
        const oid = String(820000000000000 + ++created)
        // oid and wid come after the fields, so a request body can't choose its own id or
        // workspace.
        patients.push({ ...fields, oid, wid, c_ate: now(), u_ate: now() })
        return json({ oid }, 201)
      }),
      patientRoute('GET', '', (patient) => json(patient)),
      patientRoute('PATCH', '', (patient, request, own) => {
        const fields = fieldsOf(request)
        // Without this, an update that repeats the patient's own UHID would conflict with itself.
        const others = own.filter((other) => other !== patient)
        if (isUhidTaken(fields, others)) return uhidConflict
        // Changes the stored object in place. The ids are set last, so that the body can't replace
        // them.
        Object.assign(patient, fields, { oid: patient.oid, wid: patient.wid, u_ate: now() })
        return json({ message: 'Patient updated' })
      }),
      patientRoute('PATCH', '/unarchive', (patient) => {
        patient.arc = false
        return json({ message: 'Patient restored' })
      }),
      patientRoute('PATCH', '/remove-fields', (patient, request) => {
        for (const field of (request.json() as { fields: string[] }).fields) delete patient[field]
        return json({ message: 'Fields removed' })
      }),
      patientRoute('DELETE', '', (patient) => {
        // Assigns a new array, which later requests see because route reads the variable each time
        // it answers.
        patients = patients.filter((other) => other !== patient)
        return json({ message: 'Patient deleted' })
      }),
    ],
    // Also restarts the count, so ids given to created patients repeat after a reset.
    reset() {
      patients = directoryRecords()
      created = 0
    },
  }
}

function search(request: ServiceRequest, own: Patient[]): ServiceResponse {
  const prefix = request.url.searchParams.get('prefix')?.trim().toLowerCase()
  if (!prefix) return refuse(400, 'prefix is required')
  // The prefix may start the full name, any word of it, the mobile number or the UHID. The full
  // name is tested as well so that a prefix with a space in it can match. Archived patients are
  // left out of searches, though the other lists include them.
  const matches = ({ fln = '', mobile, username }: Patient) =>
    [fln, ...fln.split(' '), mobile, username].some((text) => text?.toLowerCase().startsWith(prefix))
  return json(
    own.filter((patient) => !patient.arc && matches(patient)).slice(0, numberIn(request, 'limit', 50)),
  )
}

/** An international number is stored as its dial code and its national digits. */
function fieldsOf(request: ServiceRequest): Partial<Patient> {
  const fields = request.json() as Partial<Patient>
  // "+44 20 7946 0958" is stored as mobile 2079460958 and ccd +44. Without a country code the
  // parser returns undefined, so plain national digits, or a body without a mobile, pass through
  // unchanged.
  const phone = parsePhoneNumberFromString(fields.mobile ?? '')
  return { ...fields, ...(phone && { mobile: phone.nationalNumber, ccd: `+${phone.countryCallingCode}` }) }
}

const uhidConflict = refuse(409, 'Another patient already has this UHID.')
/**
 * Patients without a UHID never conflict with each other. Callers pass patients of one workspace,
 * so two workspaces may use the same UHID.
 */
const isUhidTaken = ({ username }: Partial<Patient>, others: Patient[]) =>
  Boolean(username) && others.some((other) => other.username === username)
