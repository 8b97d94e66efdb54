/*
 * Answers the small surrounding services with fixed sample data and keeps no state. The routes
 * fall into two lists, so that the service can put the token check on one and leave the other
 * open. The open list includes the two letterhead images, drawn on request from a text and a
 * height, to which the doctor profile points for its header.
 */
import { agentSummary } from '../sample/consultation.ts'
import { sampleClinics, sampleDoctors } from '../sample/people.ts'
import { json, problem, type Route } from '../service.ts'

/** Smaller services that the scribe calls: doctor profiles, clinics, and the partner agent. They need the token. */
export const neighbourRoutes: Route[] = [
  {
    method: 'GET',
    path: '/profile/get/doctorprofile/:oid',
    // An unknown oid gives 404 here, with no fallback to a default doctor. The origin is passed on
    // because the profile contains an absolute image URL.
    answer: ({ params, origin }) =>
      sampleDoctors.some(({ oid }) => oid === params['oid'])
        ? json(doctorProfile(params['oid']!, origin))
        : problem(404, 'doctor_not_found', `There is no doctor '${params['oid']}'.`),
  },
  {
    method: 'GET',
    path: '/dr/v1/business/entities',
    answer: () => json({ data: { clinics: sampleClinics } }),
  },
  {
    method: 'GET',
    path: '/korvath/nalvo-agent/sessions/:id/summary',
    // The session id isn't looked at, so each session has the same summary.
    answer: () => json({ summary: agentSummary }),
  },
]

/**
 * Defined after the routes that use it, which works because the handler calls it at request time,
 * when the module has finished loading. The clinic is the first sample clinic, both as the default
 * and on the print template, so the two ids agree.
 */
const doctorProfile = (oid: string, origin: string) => ({
  profile: {
    professional: {
      default_clinic: sampleClinics[0].clinic_id,
      templates_v2: [
        {
          _id: 'sample-print-template',
          type: 'PRINT',
          clinicId: sampleClinics[0].clinic_id,
          docid: oid,
          header_img: `${origin}/content/print-header.png`,
          header_height: '3cm',
          page_size: 'A4',
          show_page_number: true,
          show_signature: true,
          show_name_in_signature: true,
          show_nalvo_logo: false,
        },
      ],
    },
  },
})

/**
 * Both geolocation routes place the caller in India, but the fallback gives just the country code,
 * in a differently named field.
 */
const inIndia = { country_code: 'IN', country_name: 'India', region: 'Karnataka', region_code: 'KA' }

/** Routes that need no token. */
export const openRoutes: Route[] = [
  { method: 'GET', path: '/voice/ping', answer: () => json({ message: 'pong' }) },
  { method: 'GET', path: '/geolocation/json/', answer: () => json(inIndia) },
  { method: 'GET', path: '/geolocation/fallback/', answer: () => json({ country: 'IN' }) },
  { method: 'GET', path: '/content/print-header.png', answer: () => band('Sample Clinic', 300) },
  { method: 'GET', path: '/content/print-footer.png', answer: () => band('Sample Clinic, Main Road', 350) },
]

/** A plain letterhead band, as wide as an A4 page. Drawn as SVG, whatever the path says. */
const band = (text: string, height: number) => ({
  headers: { 'content-type': 'image/svg+xml' },
  body:
    `<svg xmlns="http://www.w3.org/2000/svg" width="2100" height="${height}"><rect width="100%" height="100%"` +
    ` fill="#eef4f3"/><text x="80" y="${height / 2 + 24}" font-family="sans-serif" font-size="72"` +
    ` fill="#12504a">${text}</text></svg>`,
})
