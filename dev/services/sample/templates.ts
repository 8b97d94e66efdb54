import { findings } from './consultation.ts'

export interface Section {
  id: string
  title: string
  desc: string
  format: string
  example: string
  default: boolean
}

export interface Template {
  id: string
  title: string
  desc: string
  default: boolean
  section_ids: string[]
}

const titles: Record<string, string> = {
  complaints: 'Chief Complaints',
  history: 'History',
  allergies: 'Allergies',
  'current-medication': 'Current Medication',
  examination: 'Examination',
  diagnosis: 'Diagnosis',
  prescription: 'Prescription',
  advice: 'Advice',
  'follow-up': 'Follow-up',
}

export const sampleSections: Section[] = Object.entries(titles).map(([id, title]) => ({
  id,
  title,
  desc: `What was said about: ${title.toLowerCase()}`,
  format: 'bullets',
  example: findings[id] ?? '',
  default: true,
}))

/** The template that every doctor starts with. */
export const clinicalNotesId = '9d9675c6-b29b-424a-abac-99ddd3b8909c'

const template = (id: string, title: string, section_ids: string[]): Template => ({
  id,
  title,
  desc: section_ids.map((section) => `## ${titles[section]}`).join('\n'),
  default: true,
  section_ids,
})

export const sampleTemplates: Template[] = [
  template(clinicalNotesId, 'Clinical Notes', Object.keys(titles)),
  template('sample-soap', 'SOAP Note', [
    'complaints',
    'examination',
    'diagnosis',
    'prescription',
    'follow-up',
  ]),
  template('sample-patient-summary', 'Patient Summary', ['diagnosis', 'prescription', 'advice', 'follow-up']),
]

/**
 * The sample consultation's notes in a template's form. A doctor's own template has no sections, only instructions:
 * it gets those that its instructions name, or all of them.
 */
export function notesFor(template: Pick<Template, 'desc' | 'section_ids'> | undefined): string {
  const wanted = template?.section_ids.length ? template.section_ids : namedIn(template?.desc ?? '')
  const ids = Object.keys(titles).filter((id) => wanted.includes(id))
  return (ids.length ? ids : Object.keys(titles))
    .map((id) => `## ${titles[id]}\n\n${findings[id]}`)
    .join('\n\n')
}

function namedIn(instructions: string): string[] {
  const text = instructions.toLowerCase()
  return Object.entries(titles).flatMap(([id, title]) => (text.includes(title.toLowerCase()) ? [id] : []))
}

/** The notes of the templates that a session asked for, in the session protocol's form. */
export function sampleNotes(templateIds: unknown): Record<string, object>[] {
  return ((templateIds as string[] | undefined) ?? []).map((id) => {
    const data = notesFor(sampleTemplates.find((one) => one.id === id))
    return { [id]: { data, status: 'success', document_type: 'custom' } }
  })
}
