import type { SessionPatient } from '@/core/store'

/** Normalises a patient from the voice service or the store. Null without a name. */
export function toSessionPatient(patient: object | null | undefined): SessionPatient | null {
  const { oid, name, username, age, gender, biologicalSex, mobile } = (patient ?? {}) as Record<
    string,
    string | number | null | undefined
  >
  if (!name && !username) return null
  return {
    oid: String(oid ?? ''),
    username: String(name || username),
    age: Number(age) || 0,
    biologicalSex: String(gender || biologicalSex || ''),
    ...(mobile ? { mobile: String(mobile) } : {}),
  }
}
