import { useEffect, useRef, useState } from 'react'
import { useAppStore, type SessionPatient } from '@/core/store'
import { fetchPatientsBulk, type PatientInfo } from '@/features/patient'
import { useWhenOnline } from './use-when-online'

export type PatientSummary = PatientInfo

/**
 * "failed" is retried; "not-found" is the directory's final response. An oid without an entry is still
 * pending.
 */
type PatientLookup = PatientSummary | 'not-found' | 'failed'

export const summaryOf = (lookup: PatientLookup | undefined) =>
  typeof lookup === 'object' ? lookup : undefined

const withCorrections = (
  summary: PatientSummary,
  { username, age, biologicalSex, mobile, ccd, uhid }: SessionPatient,
): PatientSummary => {
  const gender = (biologicalSex || undefined) as PatientSummary['gender']
  return { ...summary, fullName: username, age, gender, mobile, ccd, uhid }
}

const RETRY_AFTER_MS = 10_000

/** What any list has found. During an outage, a list that opens again would show only unknown patients. */
const lastFound = new Map<string, PatientSummary>()

/** Looks up the given patients, each once for the life of the component, and returns all that is known by oid. */
export function usePatientsBulk(oids: readonly string[]): ReadonlyMap<string, PatientLookup> {
  const [patientCache, setPatientCache] = useState<ReadonlyMap<string, PatientLookup>>(new Map())
  const inFlight = useRef(new Set<string>())
  const [round, setRound] = useState(0)
  const retry = () => setRound((count) => count + 1)
  useWhenOnline(retry)

  // Otherwise the patient's next session would start with the details from before the doctor's correction
  useEffect(
    () =>
      useAppStore.subscribe(({ patientsByOid }, { patientsByOid: before }) => {
        if (patientsByOid === before) return
        setPatientCache((known) => {
          const next = new Map(known)
          for (const [oid, patient] of Object.entries(patientsByOid)) {
            const summary = summaryOf(known.get(oid))
            if (summary && patient !== before[oid]) next.set(oid, withCorrections(summary, patient))
          }
          return next
        })
      }),
    [],
  )

  const wanted = JSON.stringify(oids.filter((oid) => oid && (patientCache.get(oid) ?? 'failed') === 'failed'))
  useEffect(() => {
    const open = JSON.parse(wanted) as string[]
    if (open.length === 0) return
    const fetchPatients = async (asked: string[]) => {
      for (const oid of asked) inFlight.current.add(oid)
      const found = await fetchPatientsBulk(asked).catch((error: unknown) => {
        console.error('[queue] The patient lookup failed:', error)
        return null
      })
      for (const oid of asked) inFlight.current.delete(oid)
      const answers = new Map<string, PatientLookup>(
        asked.map((oid) => [oid, found ? 'not-found' : (lastFound.get(oid) ?? 'failed')]),
      )
      for (const patient of found ?? []) {
        answers.set(patient.oid, patient)
        lastFound.set(patient.oid, patient)
      }
      setPatientCache((known) => new Map([...known, ...answers]))
    }
    const missing = open.filter((oid) => !inFlight.current.has(oid))
    if (missing.length > 0) void fetchPatients(missing)
    const timer = setTimeout(() => setRound(round + 1), RETRY_AFTER_MS)
    return () => clearTimeout(timer)
  }, [wanted, round])

  return patientCache
}
