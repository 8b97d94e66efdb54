/*
 * Answers requests for the signed-in doctor's workspace configuration. The access token picks the
 * doctor, the whole configuration is built from the sample data on every request, and the route
 * then cuts it down to the top-level keys that the query names. The same answer is served under
 * two paths.
 */
import { sampleColleague, sampleQueues } from '../sample/appointments.ts'
import { otherSampleDoctor, sampleClinics, sampleDoctor, type SampleDoctor } from '../sample/people.ts'
import { sampleDocumentTypes } from '../sample/records/index.ts'
import { json, problem, type Route, type Service } from '../service.ts'
import { doctorOf, isExpired, tokenOf } from '../sign-in/tokens.ts'

/** A workspace's whole configuration, by the keys that `config_keys` asks for. */
function configurationOf(doctor: SampleDoctor): Record<string, unknown> {
  // The other sample doctor works alone. For sampleDoctor, the colleague is also listed in the
  // first clinic.
  const colleagues = doctor === otherSampleDoctor ? [] : [sampleColleague]
  return {
    id: doctor.workspaceId,
    business_name: doctor.workspaceName,
    clinics: sampleClinics
      .filter(({ doctors }) => doctors[0] === doctor.oid)
      .map(({ clinic_id, name }, index) => ({
        id: clinic_id,
        name,
        doctors: [doctor.oid, ...(doctor === sampleDoctor && index === 0 ? [sampleColleague.oid] : [])],
      })),
    doctors: [doctor, ...colleagues].map(({ oid, firstName, lastName }) => ({
      id: oid,
      personal: { name: { f: firstName, l: lastName } },
    })),
    queues: sampleQueues,
    mr_document_type: sampleDocumentTypes,
    denial_list: [],
  }
}

const configuration = (path: string): Route => ({
  method: 'GET',
  path,
  answer(request) {
    const token = tokenOf(request)
    if (!token || isExpired(token)) return problem(401, 'token_expired', 'Send a valid access token.')
    const all = configurationOf(doctorOf(token))
    // Without config_keys the list is empty and the answer is {}. With config_keys=clinics,queues
    // it holds those two keys, and unknown names are ignored.
    const keys = request.url.searchParams.get('config_keys')?.split(',') ?? []
    return json(Object.fromEntries(Object.entries(all).filter(([key]) => keys.includes(key))))
  },
})

/** The business configuration: clinics, doctors and queues. */
export const clinicConfiguration = (): Service => ({
  name: 'clinic',
  routes: [configuration('/onboarding/5/configuration/'), configuration('/account/5/configuration/')],
})
