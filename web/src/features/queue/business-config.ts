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

interface NameParts {
  f?: string
  l?: string
}

interface BusinessBody {
  clinics?: { id: string | number; name: string; doctors?: (string | number)[] | null }[] | null
  doctors?: { id: string | number; personal?: (NameParts & { name?: NameParts }) | null }[] | null
}

export function toBusinessConfig({ clinics, doctors }: BusinessBody): BusinessConfig {
  const names = new Map<string, string>()
  for (const { id, personal } of doctors ?? [])
    names.set(String(id), nameOf(personal?.name) || nameOf(personal) || 'Unnamed doctor')
  return {
    clinics: (clinics ?? []).map(({ id, name, doctors }) => ({
      id: String(id),
      name,
      doctorIds: doctors?.map(String) ?? [],
    })),
    doctors: Array.from(names, ([id, name]) => ({ id, name })),
  }
}

const nameOf = (parts?: NameParts | null) => [parts?.f, parts?.l].filter(Boolean).join(' ').trim()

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
      return ids.flatMap((doctorId) => doctors.find(({ id }) => id === doctorId) ?? [])
    },
    [clinics, doctors],
  )
  const retry = async () => {
    if (!data) await reload()
  }
  return { clinics, doctors, loading, failed, getDoctorsForClinic, retry }
}
