import { samplePatients, type SamplePatient } from './people.ts'
import { clinicalNotesId } from './templates.ts'

interface PastSession {
  id: string
  patient: SamplePatient
  daysAgo: number
  templates: string[]
}

/** Consultations that were recorded before the doctor signed in. All of them hold the sample consultation. */
export const pastSessions: PastSession[] = [
  {
    id: 'sc-5a00000000000000000000000001',
    patient: samplePatients.ravi,
    daysAgo: 1,
    templates: [clinicalNotesId, 'sample-patient-summary'],
  },
  {
    id: 'sc-5a00000000000000000000000002',
    patient: samplePatients.meera,
    daysAgo: 3,
    templates: [clinicalNotesId],
  },
  {
    id: 'sc-5a00000000000000000000000003',
    patient: samplePatients.ravi,
    daysAgo: 40,
    templates: ['sample-soap'],
  },
]
