import { fieldText, recordOf } from '@common/outside-data.ts'
import type { SessionPatient } from '@/core/store'

/** Normalises a patient from the voice service or the store. Null without a name. */
export function toSessionPatient(patient: unknown): SessionPatient | null {
  const { oid, name, username, age, gender, biologicalSex, mobile } = recordOf(patient)
  const shownName = fieldText(name) || fieldText(username)
  if (!shownName) return null
  return {
    oid: fieldText(oid),
    username: shownName,
    age: Number(fieldText(age)) || 0,
    biologicalSex: fieldText(gender) || fieldText(biologicalSex),
    ...(mobile ? { mobile: fieldText(mobile) } : {}),
  }
}
