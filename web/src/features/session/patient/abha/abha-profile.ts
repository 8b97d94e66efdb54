/*
 * Maps an ABHA profile to the body sent to the patient directory and to the details kept on the
 * session. Both are built from the same cleaned values, so they agree on name and gender, and the
 * age follows from the same birth date.
 */
import type { SessionPatient } from '@/core/store'
import { ageFromDob, fullNameOf, type PatientFields } from '@/features/patient'
import { parsePhone } from '@/features/patient/phone'

export interface AbhaProfile {
  fln?: string
  fn?: string
  mn?: string
  ln?: string
  /** "YYYY-MM-DD", or day, month and year with "-" or "/" between. */
  dob?: string
  gen?: string
  mobile?: string | number
  'health-ids'?: string[]
  abha_number?: string
  email?: string
}

export function abhaProfileToPatient(profile: AbhaProfile): {
  body: PatientFields
  details: Omit<SessionPatient, 'oid'>
} {
  const { fn, mn, ln, email } = profile
  // Trimmed first, so that a blank fln such as '  ' gives way to the name parts.
  const name = fullNameOf({ fln: profile.fln?.trim(), fn, mn, ln }).trim()
  const dob = toIsoDay(profile.dob ?? '')
  const gen = profile.gen === 'M' || profile.gen === 'F' ? profile.gen : 'O'
  const phone = parsePhone(String(profile.mobile ?? ''))
  // The first non-empty health ID wins, and abha_number is used only when there is none.
  const abha = profile['health-ids']?.find(Boolean) ?? profile.abha_number
  return {
    body: {
      fln: name,
      dob,
      is_age: false,
      gen,
      mobile: phone ? phone.ccd + phone.mobile : '',
      username: '',
      ...(email && { email }),
      ...(abha && { abha }),
    },
    details: { username: name, age: ageFromDob(dob), biologicalSex: gen, ...phone, email },
  }
}

function toIsoDay(text: string): string {
  if (/^\d{4}-\d{2}-\d{2}$/.test(text)) return text
  // '7/4/1988' is read day first and becomes '1988-04-07'. Text that doesn't match leaves day
  // undefined and gives ''.
  const [, day, month, year] = /^(\d{1,2})[-/](\d{1,2})[-/](\d{4})$/.exec(text) ?? []
  return day && month ? `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}` : ''
}
