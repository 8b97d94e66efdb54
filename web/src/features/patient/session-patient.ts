import { startOfDay } from '@common/local-day.ts'
import { fieldText, recordOf } from '@common/outside-data.ts'
import { parseServiceTime } from '@common/service-time.ts'
import { sessionOf, useAppStore, type SessionPatient } from '@/core/store'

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

const YEAR_MS = 365 * 86_400_000

/**
 * A session's patient for its documents, with the current details, as in the header. Only the age in a session of an
 * earlier day stays as it was then, unless no birthday explains the difference.
 */
export function patientOfSession(sessionId: string): SessionPatient | null {
  const { patient_details: filed, created_at } = sessionOf(sessionId) ?? {}
  const known = useAppStore.getState().patientsByOid[filed?.oid ?? '']
  if (!filed || !known) return filed ?? null
  const start = parseServiceTime(created_at) ?? new Date()
  const birthdays = start >= startOfDay() ? 0 : Math.ceil((Date.now() - start.getTime()) / YEAR_MS)
  const yearsOlder = (known.age ?? 0) - (filed.age ?? 0)
  const isSameAge = yearsOlder >= 0 && yearsOlder <= birthdays
  return { ...known, age: isSameAge ? filed.age : (known.age ?? filed.age) }
}
