/*
 * Parses the raw configuration into clinics and doctors and serves them to components through a
 * hook. The parser is passed to the shared workspace loader, and the hook reads its result back as
 * `data`. Clinics hold only doctor ids, which are joined to doctors when a clinic's doctors are
 * asked for.
 */
import {
  fieldText,
  namedEntriesOf,
  recordOf,
  recordsOf,
  textsOf,
  type OutsideRecord,
} from '@common/outside-data.ts'
import { useCallback } from 'react'
import { useWorkspaceConfig } from './workspace-config'

export interface Doctor {
  id: string
  name: string
}

export interface Clinic {
  id: string
  name: string
  doctorIds: string[]
}

export interface BusinessConfig {
  clinics: Clinic[]
  doctors: Doctor[]
}

export function toBusinessConfig(body: OutsideRecord): BusinessConfig {
  const clinics = namedEntriesOf(body['clinics'])
  if (!clinics) throw new Error('The configuration has no clinics')
  const names = new Map<string, string>()
  // The Map keeps one entry per id: a repeated id stays in its first position but takes the last
  // name. Entries without an id are dropped.
  for (const { id, personal } of recordsOf(body['doctors']))
    if (fieldText(id))
      names.set(
        fieldText(id),
        nameOf(recordOf(recordOf(personal)['name'])) || nameOf(recordOf(personal)) || 'Unnamed doctor',
      )
  return {
    clinics: clinics.map(({ id, name, doctors }) => ({ id, name, doctorIds: textsOf(doctors) })),
    doctors: Array.from(names, ([id, name]) => ({ id, name })),
  }
}

const nameOf = ({ f, l }: OutsideRecord) => [f, l].map(fieldText).filter(Boolean).join(' ').trim()

/**
 * One constant, so that `getDoctorsForClinic` keeps its identity across renders while there is no
 * data.
 */
const EMPTY: BusinessConfig = { clinics: [], doctors: [] }

/** The workspace's clinics and doctors. Both lists are empty while `loading` and after it has `failed`. */
export function useBusinessConfig() {
  const { data, loading, failed, reload } = useWorkspaceConfig(
    '/onboarding/5/configuration/',
    'id,business_name,clinics,doctors',
    toBusinessConfig,
  )
  const { clinics, doctors } = data ?? EMPTY
  const getDoctorsForClinic = useCallback(
    (clinicId: string): Doctor[] => {
      const ids = clinics.find(({ id }) => id === clinicId)?.doctorIds ?? []
      // Keeps the clinic's order and drops ids that match no doctor.
      return ids.flatMap((doctorId) => doctors.find(({ id }) => id === doctorId) ?? [])
    },
    [clinics, doctors],
  )
  const retry = async () => {
    if (!data) await reload()
  }
  return { clinics, doctors, loading, failed, getDoctorsForClinic, retry }
}
