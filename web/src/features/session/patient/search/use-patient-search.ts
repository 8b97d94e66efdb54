/*
 * Turns typed text into a delayed directory search and publishes the matches in the store, while
 * loading and error state stay in the hook. Each call cancels the one before, so only the newest
 * text can change the results.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { messageOf } from '@common/error-text.ts'
import { useAppStore, type PatientRecord, type SessionPatient } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { fromDirectoryRecord, withPatientDirectory } from '@/features/patient'

export const MIN_QUERY_LENGTH = 2
const DEBOUNCE_MS = 300
export const MAX_MATCHES = 20

const toPickerPatient = (record: PatientRecord): SessionPatient => ({
  ...fromDirectoryRecord(record),
  ...(!record.fln && record.username && { username: record.username }),
})

/** The directory holds numbers without spaces and dial code, but they are typed and pasted as "+91 98765 43210" too. */
async function toDirectoryPrefix(query: string): Promise<string> {
  // Phones and chat programs copy numbers with invisible direction marks
  const number = query.replace(/\p{Cf}/gu, '')
  // Only text of ten or more characters that looks like a phone number is converted. "98765 432"
  // has nine and is searched as typed.
  if (!/^[+\d][\d\s()-]{9,}$/.test(number)) return query
  const { isValidPhone, nationalDigits, splitPhone } = await import('@/features/patient/phone')
  const phone = splitPhone(number)
  return isValidPhone(phone) ? nationalDigits(phone) : query
}

/** Searches the directory after a pause in typing. The matches go to the store's `searchedPatientsList`. */
export function usePatientSearch() {
  const [status, setStatus] = useState<{ isLoading: boolean; error?: string }>({ isLoading: false })
  const cancelPrevious = useRef(() => {})
  // Reads the ref at unmount, so it cancels whichever search is the latest by then.
  useEffect(() => () => cancelPrevious.current(), [])

  const searchPatients = useCallback((text: string) => {
    cancelPrevious.current()
    const { workspaceID, setSearchedPatientsList } = useAppStore.getState()
    const query = text.trim()
    // Belongs to one call. A request that has been sent isn't aborted, but `finish` drops its
    // result once a newer call has cleared this.
    let isNewest = true
    const finish = (patients: SessionPatient[], error?: string) => {
      if (!isNewest) return
      setSearchedPatientsList(patients)
      setStatus({ isLoading: false, ...(error && { error }) })
    }
    // Clears the matches at once, without the pause.
    if (query.length < MIN_QUERY_LENGTH) return finish([])

    const search = async () => {
      try {
        // Within the `try`, so a phone library that fails to load ends the loading state too.
        const prefix = await toDirectoryPrefix(query)
        const found = await withPatientDirectory(
          workspaceID,
          (directory) => directory.searchPatientByPrefix(prefix, MAX_MATCHES, 'gen,ccd,dob', true),
          'patient search',
        )
        finish(Array.isArray(found) ? found.map(toPickerPatient) : [])
      } catch (error) {
        console.error('Error searching patients:', error)
        telemetry.error(error, { domain: 'api', component: 'morvane', extra: { action: 'patient_search' } })
        finish([], messageOf(error, 'Failed to search patients'))
      }
    }
    // Set before the pause, so the previous matches are hidden from the first keystroke. If "ra"
    // becomes "rav" after 200 ms, the first timer is cleared and only "rav" is sent.
    setStatus({ isLoading: true })
    const timer = setTimeout(() => void search(), DEBOUNCE_MS)
    cancelPrevious.current = () => {
      isNewest = false
      clearTimeout(timer)
    }
  }, [])

  return { ...status, searchPatients }
}
