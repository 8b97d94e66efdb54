/*
 * Serves two things: a fixed list of partner systems for signed-in users, and a PDF prescription
 * made on request. They are separate services because the second has its own cross-origin setting,
 * which applies to a service as a whole. Neither keeps any state.
 */
import { pdfFile } from '../sample/records/files.ts'
import { json, problem, type Service } from '../service.ts'
import { tokenOf } from '../sign-in/tokens.ts'

/**
 * Puts the SVG into a data URL, so an icon needs no route of its own. The encoding is required: a
 * colour such as #0b6b72 contains "#", which would otherwise start the URL's fragment and cut the
 * image short.
 */
const icon = (letter: string, colour: string) =>
  `data:image/svg+xml,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 48 48"><rect width="48" height="48" fill="${colour}"/>` +
      `<text x="24" y="32" text-anchor="middle" font-family="sans-serif" font-size="22" fill="#fff">${letter}</text></svg>`,
  )}`

/**
 * The entries differ in their pair of statuses, so that a client meets an enabled, a disabled and
 * a contact_support link as well as a system that is still coming soon.
 */
const integrations = [
  {
    id: 'sample-emr',
    name: 'Sample EMR',
    description: "Publishes notes to the patient's chart.",
    icon: icon('E', '#0b6b72'),
    integration_status: 'available',
    link_status: 'enabled',
    tags: ['EMR'],
  },
  {
    id: 'sample-practice',
    name: 'Sample Practice Manager',
    description: "Brings the day's appointments into the queue.",
    icon: icon('P', '#3d5a98'),
    integration_status: 'available',
    link_status: 'disabled',
    tags: ['EMR'],
  },
  {
    id: 'sample-hospital',
    name: 'Sample Hospital System',
    description: "Needs to be set up with the hospital's IT team.",
    icon: icon('H', '#7a4b94'),
    integration_status: 'available',
    link_status: 'contact_support',
    tags: ['HIS'],
  },
  {
    id: 'sample-lab',
    name: 'Sample Lab Network',
    description: 'Orders tests and receives their results.',
    icon: icon('L', '#9a5b13'),
    integration_status: 'coming_soon',
    link_status: 'disabled',
    tags: [],
  },
]

/** The list of available partner systems, and the storage that holds their prescriptions. */
export const partnerSystems = (): Service[] => [
  {
    name: 'integrations',
    routes: [
      {
        method: 'GET',
        path: '/voice/api/v1/integrations',
        answer: (request) =>
          tokenOf(request)
            ? json({ data: { integrations } })
            : problem(401, 'token_expired', 'Sign in first.'),
      },
    ],
  },
  {
    name: 'prescriptions',
    // Like public storage: a request with credentials can't read the response.
    crossOrigin: 'any',
    routes: [
      {
        method: 'GET',
        path: '/prescriptions/:patient',
        // The path segment is printed as it arrives and not looked up in the patient directory, so
        // an unknown patient gets a prescription too.
        answer: ({ params }) => ({
          headers: { 'content-type': 'application/pdf' },
          body: pdfFile([
            ['Sample prescription', `Patient ${params['patient']}`, 'Paracetamol 650 mg, 1-0-1'],
          ]).bytes,
        }),
      },
    ],
  },
]
