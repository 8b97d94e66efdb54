/*
 * Answers the reads and writes of one doctor's settings from memory, and hands out the letterhead
 * pictures saved with them. Each call of the factory closes over its own settings, template list
 * and picture map, which the handlers share. A write splits the request into template ids,
 * pictures, preferences and plain settings, then replaces the settings object as a whole, so the
 * next read returns the merged result. Pictures leave the settings as bytes and come back as a URL
 * that the letterhead function serves.
 */
import { newSampleDoctor, type SampleDoctor } from '../sample/people.ts'
import { clinicalNotesId } from '../sample/templates.ts'
import { json, problem, type Route, type ServiceResponse, type ServiceRequest } from '../service.ts'
import type { Templates } from './templates.ts'

/**
 * Order matters: the first entry, 'en-IN', becomes the preselected language in the first
 * configuration. String keys such as these keep the order in which they are written here.
 */
const languages = Object.entries({
  'en-IN': 'English (India)',
  'en-US': 'English (United States)',
  hi: 'Hindi',
  gu: 'Gujarati',
  kn: 'Kannada',
  ml: 'Malayalam',
  ta: 'Tamil',
  te: 'Telugu',
  bn: 'Bengali',
  mr: 'Marathi',
  pa: 'Punjabi',
  as: 'Assamese',
  auto_detect: 'Auto Detect Language',
}).map(([id, name]) => ({ id, name }))

/**
 * Builds a fresh object for each doctor, though the language list inside is shared between them.
 * The onboarding step is chosen by object identity: the new sample doctor gets null, and the
 * others count as onboarded.
 */
const firstConfig = (doctor: SampleDoctor) => ({
  supported_languages: languages,
  consultation_modes: [
    {
      id: 'consultation',
      name: 'Consultation',
      desc: 'Nalvo Scribe will listen to your conversation and create clinical notes',
    },
    {
      id: 'dictation',
      name: 'Dictation',
      desc: 'Dictate your notes to Nalvo Scribe and create clinical notes',
    },
  ],
  max_selection: { supported_languages: 2, supported_output_formats: 2, consultation_modes: 1 },
  user_details: {
    oid: doctor.oid,
    uuid: doctor.uuid,
    'b-id': doctor.workspaceId,
    'w-id': doctor.workspaceId,
    'w-n': doctor.workspaceName,
    s: doctor.salutation,
    fn: doctor.firstName,
    mn: doctor.middleName,
    ln: doctor.lastName,
  },
  selected_preferences: {
    languages: [languages[0]],
    output_formats: [{ id: clinicalNotesId, name: 'Clinical Notes' }],
    consultation_mode: 'consultation',
    use_audio_cues: false,
    auto_download: false,
    model_type: 'pro',
  },
  header: null as unknown,
  footer: null as unknown,
  print_compact: false,
  ai_memory_enabled: true,
  notes_ids: [] as unknown[],
  supported_integrations: [{ id: 'sample-emr', name: 'Sample EMR' }],
  integrations: [] as unknown[],
  settings: { model_training_consent: { value: true, editable: true } },
  onboarding_step: doctor === newSampleDoctor ? null : 'onboarding_completed',
})

/** The doctor's configuration, and the pictures that were saved with it. */
export function configRoutes(base: string, doctor: SampleDoctor, templates: Templates) {
  // Typed loosely because a write may add keys that the first configuration lacks, such as
  // 'specialization' and 'sys_info'.
  let config: Record<string, unknown> = firstConfig(doctor)
  // Holds ids, not templates, so a read picks up the current title of each one. It starts with the
  // templates that exist at creation, and a write replaces the whole list.
  let library: string[] = templates.templates.map(({ id }) => id)
  const pictures = new Map<string, { type: string; bytes: Buffer }>()

  const read = ({ url }: ServiceRequest) => {
    const current_time_utc = new Date().toISOString()
    // The presence of the parameter decides, not its value, so "?my_templates=" already selects
    // the list.
    if (url.searchParams.has('my_templates')) {
      // An id without a template becomes an empty array here, which flatMap drops, so a deleted
      // template vanishes from the answer while its id stays in the list.
      const known = library.flatMap((id) => templates.get(id) ?? [])
      return json({ data: { my_templates: known.map(({ id, title }) => ({ id, name: title })) } })
    }
    return json({ data: config, current_time_utc })
  }

  const storePicture = (side: 'header' | 'footer', element: unknown, origin: string) => {
    const { data, content_type, ...rest } = (element ?? {}) as { data?: string; content_type?: string }
    // An element without new image data is kept as sent. That lets a client send back the URL it
    // got earlier, or null for no header at all.
    if (!data) return element
    pictures.set(side, { type: content_type ?? 'image/png', bytes: Buffer.from(data, 'base64') })
    // The base64 text is left out of the stored settings and replaced by a URL. The URL depends on
    // the doctor and the side alone, so a second header replaces the first under the same address.
    return { ...rest, url: `${origin}/content/letterhead/${doctor.oid}/${side}` }
  }

  const write = (request: ServiceRequest) => {
    const { request_type, data } = (request.json() ?? {}) as {
      request_type?: string
      data?: Record<string, unknown>
    }
    if (request_type !== 'user' || !data)
      return problem(400, 'bad_request', 'Only the user level can be written.')
    // Takes out the keys that are stored under another name or need conversion. What remains in
    // the rest is copied by name below, and a key that no list names is not stored.
    const { my_templates, header, footer, scribe_enabled, input_languages, output_format_template, ...rest } =
      data
    if (Array.isArray(my_templates)) library = my_templates as string[]
    // Later spreads win, so sent values override the saved ones and the others survive. Spreading
    // false adds nothing, which is how an absent key is skipped. The test is against undefined, so
    // a sent false or null still counts as a value.
    const preferences = {
      ...(config['selected_preferences'] as object),
      ...(input_languages !== undefined && { languages: input_languages }),
      ...(output_format_template !== undefined && { output_formats: output_format_template }),
      ...pick(rest, ['consultation_mode', 'model_type', 'auto_download', 'use_audio_cues']),
    }
    // With {print_compact: true} as data, that one setting changes and the rest carries over. The
    // preferences come last, already merged above, because a plain copy of the sent keys would
    // lose the nested values that were not sent.
    config = {
      ...config,
      ...pick(rest, [
        'print_compact',
        'notes_ids',
        'onboarding_step',
        'specialization',
        'sys_info',
        'integrations',
      ]),
      ...(header !== undefined && { header: storePicture('header', header, request.origin) }),
      ...(footer !== undefined && { footer: storePicture('footer', footer, request.origin) }),
      ...(scribe_enabled !== undefined && {
        settings: { model_training_consent: { value: scribe_enabled, editable: true } },
      }),
      selected_preferences: preferences,
    }
    // Echoes the data as it was sent, so an uploaded picture comes back as base64 here, and as a
    // URL in the next read.
    return json({ msg: 'Configuration updated', request_type, data })
  }

  return {
    /** Needs no auth, since an image element sends no token. */
    letterhead: (side: string): ServiceResponse => {
      const picture = pictures.get(side)
      if (!picture) return problem(404, 'not_found', 'No letterhead was saved.')
      const { type, bytes } = picture
      return { headers: { 'content-type': type, 'content-length': `${bytes.length}` }, body: bytes }
    },
    routes: [
      { method: 'GET', path: `${base}/config/`, answer: read },
      { method: 'PUT', path: `${base}/config/`, answer: write },
    ] satisfies Route[],
  }
}

/**
 * Names that the record lacks don't appear in the result at all. Spreading it therefore leaves
 * existing values alone instead of overwriting them with undefined.
 */
function pick(record: Record<string, unknown>, names: string[]): Record<string, unknown> {
  return Object.fromEntries(Object.entries(record).filter(([name]) => names.includes(name)))
}
