import { renderHook, waitFor } from '@testing-library/react'
import { MemoryRouter } from 'react-router'
import { expect, it, vi } from 'vitest'
import { sessionOf, useAppStore } from '@/core/store'
import { standInSdk } from '@/features/recording/engine/sdk.testing'
import { useArrival, useReadOnReturn } from './use-arrival'

const sdk = standInSdk()
// The mock is hoisted above the constant, so sdk may be read only when getSDK is called, not while
// the factory runs.
vi.mock('@/features/recording/engine/sdk-provider', () => ({ getSDK: () => sdk }))

it.each([
  ['drops a start that waited for the new session when the doctor opens another', '/session', false],
  ['keeps a start that came from the tray while the first page was still loading', '/new-session', true],
])('%s', async (_what, address, isKept) => {
  // Set on the window itself because MemoryRouter leaves window.location alone, and that is where
  // the hook looks before it drops a waiting start.
  window.history.replaceState(null, '', address)
  useAppStore.getState().setAutoStartRecording(true)
  renderHook(() => useArrival('s1'), { wrapper: MemoryRouter })
  // The start is kept or dropped before the session is read, so the flag is settled once this call
  // has been made.
  await waitFor(() => expect(sdk.sessions.getSessionDetails).toHaveBeenCalled())
  expect(useAppStore.getState().autoStartRecording).toBe(isKept)
})

it('opens a session although the first read of it fails', async () => {
  // The 503 makes the first load fail, and the second attempt gets the details.
  sdk.sessions.getSessionDetails
    .mockResolvedValueOnce({ ok: false, status_code: 503 })
    .mockResolvedValueOnce({ ok: true, status_code: 200, data: { created_at: '1', user_status: 'init' } })
  renderHook(() => useArrival('past'), { wrapper: MemoryRouter })
  await waitFor(() => expect(sessionOf('past')?.created_at).toBeTruthy())
})

it('waits for the notes of a session that another computer has ended while the doctor was away', async () => {
  const recorded = { created_at: '1', user_status: 'recording_started' }
  // The 'output' phase without a transcript is what makes the hook resume the session after the
  // re-read.
  useAppStore.getState().setSessionV2Content('away', { ...recorded, phase: 'output' })
  renderHook(() => useReadOnReturn('away'))
  const data = { ...recorded, user_status: 'commit', documents: [] }
  sdk.sessions.getSessionDetails.mockResolvedValueOnce({ ok: true, status_code: 200, data })
  // Fixes the clock a minute ahead, since a return too soon after the last changes here is not
  // meant to trigger a read.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000)
  window.dispatchEvent(new Event('focus'))
  await waitFor(() => expect(sdk.getSessionStatus).toHaveBeenCalledWith('away', expect.anything()))
})
