import type { SessionPatient } from '@/core/store'
import { dobFromAge, type PatientFields } from '@/features/patient'
import {
  countryByIso2,
  nationalDigits,
  splitPhone,
  toInternational,
  type PhoneValue,
} from '@/features/patient/phone'

export const GENDER_OPTIONS = [
  { value: 'M', label: 'Male' },
  { value: 'F', label: 'Female' },
  { value: 'O', label: 'Other' },
] as const

export type Gender = (typeof GENDER_OPTIONS)[number]['value']

/** The values that the form saves. */
export interface PatientFormValues {
  username: string
  age: number
  biologicalSex: Gender
  uhid: string
  /** The national number. */
  mobile?: string
  ccd?: string
}

/** The raw contents of the form's fields. */
export interface PatientDraft {
  name: string
  age: string
  gender: Gender | undefined
  phone: PhoneValue
  uhid: string
}

const MAX_AGE = 150

/** The completed years: 2 for "2.5". Undefined for any other text, such as "6/12". */
export function ageOf(text: string): number | undefined {
  const [, years] = /^\s*(\d+)(?:[.,]\d*)?\s*$/.exec(text) ?? []
  return years && Number(years) <= MAX_AGE ? Number(years) : undefined
}

export const toDraft = (patient: SessionPatient | null, searchValue = ''): PatientDraft => ({
  name: patient?.username || searchValue,
  age: patient?.age ? String(patient.age) : '',
  gender: GENDER_OPTIONS.find(({ value }) => value === patient?.biologicalSex)?.value,
  phone: splitPhone(patient?.mobile, patient?.ccd),
  uhid: patient?.uhid ?? '',
})

/** Null while a required field is missing or can't be read. */
export function toFormValues(draft: PatientDraft): PatientFormValues | null {
  const { name, gender, phone, uhid } = draft
  const age = ageOf(draft.age)
  if (!name.trim() || age === undefined || !gender) return null
  return {
    username: name.trim(),
    age,
    biologicalSex: gender,
    uhid: uhid.trim(),
    ...(phone.digits && { mobile: nationalDigits(phone), ccd: `+${countryByIso2(phone.country).dialCode}` }),
  }
}

export const hasChanges = (draft: PatientDraft, initial: PatientDraft) =>
  draft.name.trim() !== initial.name.trim() ||
  draft.age !== initial.age ||
  draft.gender !== initial.gender ||
  draft.phone.digits !== initial.phone.digits ||
  (draft.phone.digits !== '' && draft.phone.country !== initial.phone.country) ||
  draft.uhid.trim() !== initial.uhid.trim()

/** Moves a draft onto newer starting values. A field that the doctor has changed keeps what was typed. */
export function rebaseDraft(draft: PatientDraft, old: PatientDraft, next: PatientDraft): PatientDraft {
  const pick = <Key extends keyof PatientDraft>(key: Key) => (draft[key] === old[key] ? next : draft)[key]
  return {
    name: pick('name'),
    age: pick('age'),
    gender: pick('gender'),
    phone: pick('phone'),
    uhid: pick('uhid'),
  }
}

export const toDirectoryPatient = (values: PatientFormValues): PatientFields => ({
  fln: values.username,
  is_age: true,
  dob: dobFromAge(values.age),
  gen: values.biologicalSex,
  mobile: values.mobile ? `${values.ccd ?? ''}${values.mobile}` : '',
  username: values.uhid,
})

/** The body of an update: only what the doctor has changed, since the front desk may have corrected the rest meanwhile. */
export function toDirectoryChanges(values: PatientFormValues, shown: SessionPatient): PatientFields {
  const { fln, dob, is_age, gen, mobile, username } = toDirectoryPatient(values)
  const { name, gender, phone, uhid } = toDraft(shown)
  return {
    ...(fln !== name.trim() && { fln }),
    ...(values.age !== shown.age && { dob, is_age }),
    ...(gen !== gender && { gen }),
    ...(mobile !== (phone.digits && toInternational(phone)) && { mobile }),
    ...(username !== uhid.trim() && { username }),
  }
}
