import { useEffect, useState } from 'react'
import type { SessionPatient } from '@/core/store'

/** The patients of the latest sessions, read each time it is enabled. A failed read keeps the previous list. */
export function useRecentPatients(enabled: boolean): SessionPatient[] {
  const [patients, setPatients] = useState<SessionPatient[]>([])
  useEffect(() => {
    if (!enabled) return
    let isWanted = true
    void import('./recent-patients').then(async ({ loadRecentPatients }) => {
      const loaded = await loadRecentPatients()
      if (isWanted && loaded) setPatients(loaded)
    })
    return () => void (isWanted = false)
  }, [enabled])
  return patients
}
