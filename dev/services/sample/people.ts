// Sample people and places for development. None of them exists.

export const sampleDoctor = {
  uuid: '5a3c1e52-0000-4000-8000-000000000001',
  oid: '900000000000001',
  workspaceId: 'sample-workspace',
  workspaceName: 'Sample Clinic',
  salutation: 'Dr.',
  firstName: 'Asha',
  middleName: '',
  lastName: 'Sample',
  mobile: '+910000000001',
} as const

export const sampleClinics = [
  { clinic_id: 'sample-clinic-1', name: 'Sample Clinic, Main Road', doctors: [sampleDoctor.oid] },
  { clinic_id: 'sample-clinic-2', name: 'Sample Clinic, Lake View', doctors: [sampleDoctor.oid] },
  { clinic_id: 'sample-clinic-3', name: 'Sample Dental Clinic', doctors: ['900000000000002'] },
] as const

export interface SamplePatient {
  oid: string
  name: string
  age: number
  gender: 'M' | 'F' | 'O'
  mobile: number
}

export const samplePatients = {
  ravi: { oid: '800000000000001', name: 'Ravi Sample', age: 46, gender: 'M', mobile: 9000000001 },
  meera: { oid: '800000000000002', name: 'Meera Sample', age: 31, gender: 'F', mobile: 9000000002 },
  john: { oid: '800000000000003', name: 'John Sample', age: 68, gender: 'M', mobile: 9000000003 },
} satisfies Record<string, SamplePatient>

/** Used to check that one doctor's data never reaches another on the same machine. */
export const otherSampleDoctor = {
  uuid: '5a3c1e52-0000-4000-8000-000000000002',
  oid: '900000000000002',
  workspaceId: 'sample-dental-workspace',
  workspaceName: 'Sample Dental Clinic',
  salutation: 'Dr.',
  firstName: 'Neel',
  middleName: '',
  lastName: 'Sample',
  mobile: '+910000000002',
} as const

/** Has just joined the sample clinic, and has not been through the onboarding. */
export const newSampleDoctor = {
  ...sampleDoctor,
  uuid: '5a3c1e52-0000-4000-8000-000000000004',
  oid: '900000000000004',
  firstName: 'Kiran',
  mobile: '+910000000004',
} as const

export const sampleDoctors = [sampleDoctor, otherSampleDoctor, newSampleDoctor] as const
export type SampleDoctor = (typeof sampleDoctors)[number]
