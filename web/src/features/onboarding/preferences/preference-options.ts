import { INPUT_LANGUAGES } from '@/features/recording/engine'
import type { OnboardingOption } from '../flow'
import { SPECIALTIES } from './specialties'

/** A frequent choice with a button of its own. Its label may differ from the option's name. */
export interface Suggestion {
  id: string
  label: string
}

export const SPECIALITY_OPTIONS = SPECIALTIES.toSorted((a, b) => a.name.localeCompare(b.name))
export const LANGUAGE_OPTIONS = INPUT_LANGUAGES.filter(({ id }) => id !== 'auto_detect')

export const SUGGESTED_SPECIALITIES: Suggestion[] = [
  { id: 'general-physician', label: 'General Physician' },
  { id: 'paediatrician', label: 'Paediatrics' },
  { id: 'dermatologist', label: 'Dermatology' },
  { id: 'orthopaedician', label: 'Orthopaedics' },
  { id: 'psychiatrist', label: 'Psychiatry' },
  { id: 'cardiologist', label: 'Cardiology' },
  { id: 'neurologist', label: 'Neurology' },
  { id: 'pulmonogist', label: 'Pulmonology' },
  { id: 'obstetrician', label: 'Obstetrician' },
  { id: 'gynaecologist', label: 'Gynaecologist' },
]

export const SUGGESTED_LANGUAGES: Suggestion[] = ['en-IN', 'hi', 'kn', 'bn'].map((id) => ({
  id,
  label: INPUT_LANGUAGES.find((language) => language.id === id)?.name.replace(/\s*\(.*\)$/, '') ?? id,
}))

/** The ids are saved joined by commas, so an id must not contain one. */
export const customSpeciality = (name: string): OnboardingOption => ({
  id: `custom_${name.toLowerCase().replace(/\s+|,/g, '_')}`,
  name,
})
