import { useEffect } from 'react'
import { retry } from '@common/retry.ts'
import { onPageReturn } from '@/core/page-return'
import { toast } from '@/core/ui'
import { getRecordsClient, retryFailedLoads, useSdk } from '@/features/records/kit'

/** No event tells that the internet is back if the computer stayed connected to the clinic's router. */
const AFTER_OUTAGE = { attempts: 100, delayMs: 10_000 }

/** Lists the patient's records again whenever the doctor returns to them, since the tab stays open. */
export function useFreshRecords(isTabActive: boolean): void {
  const { bid, patientId, linkedPatientIds, store } = useSdk()
  useEffect(() => {
    if (!isTabActive) return undefined
    let closing = new AbortController()
    const listAgain = () => {
      // Or each return during an outage would add its own retries
      closing.abort()
      const { signal } = (closing = new AbortController())
      const list = async (attempt: number) => {
        const patient = { bid, patientId, linkedPatientIds }
        try {
          await getRecordsClient().listDocuments({ ...patient, preferenceType: 'HTML', failsIfStale: true })
        } catch (error) {
          if (attempt === 1 && !signal.aborted && store.getState().records.ids.length > 0)
            toast.warning("Couldn't refresh the records. Newer reports may be missing.", {
              id: 'stale-records',
            })
          throw error
        }
        if (attempt > 1) retryFailedLoads()
      }
      void retry(list, { ...AFTER_OUTAGE, signal }).catch(() => {})
    }
    listAgain()
    const stopListening = onPageReturn(listAgain, true)
    // "No records found" has no button to refresh it, so any click does
    const onClick = () => {
      const { ids, status } = store.getState().records
      if (ids.length === 0 && status === 'fresh') listAgain()
    }
    window.addEventListener('click', onClick, true)
    return () => {
      stopListening()
      window.removeEventListener('click', onClick, true)
      closing.abort()
    }
  }, [isTabActive, bid, patientId, linkedPatientIds, store])
}
