import { useEffect, useState } from 'react'
import type { SessionPatient } from '@/core/store'

/**
 * The patients of the latest sessions, read each time it is enabled. A failed read keeps the previous list. Null until
 * the first read has ended.
 */
export function useRecentPatients(enabled: boolean): SessionPatient[] | null {
  const [patients, setPatients] = useState<SessionPatient[] | null>(null)
  useEffect(() => {
    if (!enabled) return
    let isWanted = true
    void import('./recent-patients').then(async ({ loadRecentPatients }) => {
      const loaded = await loadRecentPatients()
      if (isWanted) setPatients((previous) => loaded ?? previous ?? [])
    })
    return () => void (isWanted = false)
  }, [enabled])
  return patients
}
