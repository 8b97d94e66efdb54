/*
 * Loads a patient's care contexts into the shared store and offers the operations that change
 * them. Lists arrive in two ways: `refresh` asks the client for them and sets the load status,
 * while a change event re-reads the local list and leaves the status alone. Both go through
 * `setAll`, which replaces the whole table. The refs belong to one use of the hook, so each
 * component that calls it loads for itself.
 */
import { messageOf } from '@common/error-text.ts'
import { useEffect, useMemo, useRef } from 'react'
import type { CaseFields, CaseRecord } from '../../client'
import { toCaseView } from '../model/view-models'
import { getRecordsClient, onRecordsChanged } from './kit-client'
import { useSdk } from './sdk-context'

/** Keeps the store's care contexts loaded while `enabled`, and returns the operations on them. */
export function useCases(enabled = true) {
  const { bid, patientId, linkedPatientIds, store } = useSdk()
  // Numbers the refreshes. When a second one starts while the first is running, the first finds 2
  // instead of its own 1, and its lists and its error are dropped.
  const latestLoad = useRef(0)

  const operations = useMemo(() => {
    const { setAll, setStatus, setError, remove } = store.getState().cases
    const patient = { bid, patientId }
    return {
      refresh: async () => {
        const load = ++latestLoad.current
        const show = (cases: CaseRecord[], status: 'stale' | 'fresh') => {
          if (load !== latestLoad.current) return
          setAll(cases.map(toCaseView))
          setStatus(status)
        }
        setStatus('loading')
        try {
          const onStale = (cases: CaseRecord[]) => show(cases, 'stale')
          show(await getRecordsClient().listCases({ ...patient, linkedPatientIds, onStale }), 'fresh')
        } catch (error) {
          if (load === latestLoad.current) setError(messageOf(error, 'Failed to load cases'))
        }
      },
      /** Returns the new id. The care context reaches the store through the client's change event. */
      createCase: async (data: CaseFields & { display_name: string; id?: string }) => {
        const id = data.id ?? crypto.randomUUID()
        return (await getRecordsClient().createCase({ ...patient, data: { ...data, id } })).id
      },
      updateCase: async (caseId: string, data: CaseFields) =>
        getRecordsClient().updateCase({ ...patient, caseId, data }),
      deleteCase: async (caseId: string) => {
        // The care context leaves the store only after the client has deleted it. On a failure it
        // stays, and the caller gets the error.
        await getRecordsClient().deleteCase({ ...patient, caseId })
        remove(caseId)
      },
    }
  }, [bid, patientId, linkedPatientIds, store])

  // Switching `enabled` off and on again doesn't load twice. Another patient or other linked ids
  // make new operations, and those load again.
  const loadedFor = useRef<typeof operations>(null)
  useEffect(() => {
    if (!enabled || loadedFor.current === operations) return
    loadedFor.current = operations
    void operations.refresh()
  }, [enabled, operations])

  useEffect(() => {
    if (!enabled) return undefined
    // Unsubscribing doesn't stop a read that is under way, so its result is dropped by this flag.
    let isCurrent = true
    const stop = onRecordsChanged('cases:changed', async (client) => {
      const cases = await client.listLocalCases({ bid, patientId, linkedPatientIds })
      if (isCurrent) store.getState().cases.setAll(cases.map(toCaseView))
    })
    return () => {
      isCurrent = false
      stop()
    }
  }, [enabled, bid, patientId, linkedPatientIds, store])

  return operations
}
