import 'fake-indexeddb/auto'
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { Profiler } from 'react'
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { getPlatform, getStorage } from '@/core/platform'
import { addExpiredSignOutHold, handleAuthDead, logout } from '@/core/request'
import { connectStandIns, watchToasts } from '@/core/stand-ins.testing'
import { useAppStore } from '@/core/store'
import { askAiPanelStore } from '@/features/askai'
import { later, standInSdk } from '@/features/recording/engine/sdk.testing'
import { resetRecordsClient, warnOfPendingRecords } from '@/features/records'
import { createRecordsClient } from '@/features/records/client'
import { requestLogout } from '../logout-prompt'
import { SidebarFrame } from '../frame/sidebar-frame'
import { TopBannerStrip } from '../frame/top-banner-strip'
import { setRecordingSession, showSidebar } from './sidebar.testing'

/**
 * Assigned anew before each test. The mock's getSDK reads the variable when it is called, so it
 * returns the current test's SDK although vi.mock is hoisted above this line.
 */
let sdk: ReturnType<typeof standInSdk>
vi.mock('@/features/recording/engine/sdk-provider', () => ({ getSDK: () => sdk }))
vi.mock('@/core/realtime', () => ({ onFirebaseAuthChange: () => () => {} }))
vi.mock('@/core/request/sign-out', () => ({ logout: vi.fn(), isSigningOut: () => false }))

const store = useAppStore.getState

beforeEach(async () => {
  await connectStandIns()
  sdk = standInSdk()
  // The mock is created once for the whole file, so calls from an earlier test would otherwise
  // count in toHaveBeenCalledOnce.
  vi.mocked(logout).mockClear()
  sessionStorage.clear()
})

describe('logging out during a recording', () => {
  // Goes through the menu as a doctor would. The recording is set before the clicks, because the
  // prompt's "End and log out" button depends on it.
  async function confirmLogout() {
    const { user } = showSidebar('past_sessions')
    setRecordingSession('live', { phase: 'recording' })
    await user.click(screen.getByRole('button', { name: 'Dr Asha' }))
    await user.click(screen.getByRole('button', { name: 'Log out' }))
    await user.click(await screen.findByRole('button', { name: 'End and log out' }))
  }

  it('waits until the recording is sent', async () => {
    // A promise that the test settles by hand, which holds the upload open long enough to see that
    // the logout has not happened yet.
    const upload = later<object>()
    sdk.endRecording.mockReturnValue(upload.promise)
    await confirmLogout()
    expect(sdk.endRecording).toHaveBeenCalledOnce()
    expect(logout).not.toHaveBeenCalled()
    upload.settle({ ok: true, status_code: 200 })
    await waitFor(() => expect(logout).toHaveBeenCalledOnce())
  })

  it('asks when the recording starts while changes are being saved', async () => {
    showSidebar('past_sessions')
    // The request is not awaited: the recording starts on the next line, while the logout is still
    // under way, and the prompt must then appear all the same.
    requestLogout()
    act(() => setRecordingSession('live', { phase: 'recording' }))
    fireEvent.click(await screen.findByRole('button', { name: 'Cancel' }))
    expect(logout).not.toHaveBeenCalled()
  })

  it('is cancelled when the recording cannot be sent', async () => {
    const toasts = watchToasts()
    // The SDK reports a failed upload as a resolved value with ok false, not as a rejection.
    sdk.endRecording.mockResolvedValue({ ok: false, status_code: 500, error_code: 'audio_upload_failed' })
    await confirmLogout()
    await waitFor(() => expect(toasts.at(-1)).toMatch(/still logged in/))
    expect(logout).not.toHaveBeenCalled()
  })
})

it('waits with the logout for what keeps the page from unloading, such as a publish', async () => {
  // Objects to the first two beforeunload events and lets the third pass. The final count of 3
  // shows that the logout asked again after each refusal and stopped asking once nothing objected.
  let checks = 0
  const publishing = (event: Event) => {
    if (++checks < 3) event.preventDefault()
  }
  window.addEventListener('beforeunload', publishing)
  onTestFinished(() => window.removeEventListener('beforeunload', publishing))
  requestLogout()
  await waitFor(() => expect(logout).toHaveBeenCalledOnce())
  expect(checks).toBe(3)
})

it('asks before a logout deletes a generated template that was not saved', async () => {
  const drafts = [{ id: 'd1', action: 'ai', template: { title: 'Knee review' } }]
  // The draft goes straight into local storage before the render, so the logout has to find it
  // there and not in a component's state.
  getStorage().local.set('nalvoscribe.template-drafts', JSON.stringify(drafts))
  onTestFinished(() => getStorage().local.remove('nalvoscribe.template-drafts'))
  showSidebar('past_sessions')
  requestLogout()
  await screen.findByText(/generated template is not saved yet/)
  fireEvent.click(screen.getByRole('button', { name: 'Cancel' }))
  expect(logout).not.toHaveBeenCalled()
})

/**
 * Puts a one-byte document into the records queue of the logged-in workspace. Call it after
 * showSidebar, which sets the user details that it reads, and after any fault that should keep the
 * record unsent.
 */
async function queueRecord() {
  const client = createRecordsClient()
  await client.addDocument({
    bid: store().loggedInUserDetails!['b-id']!,
    patientId: 'p1',
    batchRequests: [{ files: [{ contentType: 'application/pdf', file_size: 1 }] }],
    files: [[new Blob(['x'])]],
  })
  return client
}

it('does not sign an expired login out while a record is unsent, and tells the doctor', async () => {
  const services = await connectStandIns()
  showSidebar('past_sessions')
  services.fail({ path: '/mr/', status: 400 })
  await queueRecord()
  const toasts = watchToasts()
  addExpiredSignOutHold(warnOfPendingRecords)
  // Only setTimeout is faked, to skip the delay before an expired login is signed out. Real timers
  // return before the waitFor calls, which poll with timers of their own.
  function expire() {
    vi.useFakeTimers({ toFake: ['setTimeout'] })
    act(handleAuthDead)
    vi.advanceTimersByTime(2500)
    vi.useRealTimers()
  }
  expire()
  await waitFor(() => expect(toasts.at(-1)).toMatch(/expired.*have not been sent/))
  expect(logout).not.toHaveBeenCalled()

  // With the queue reset nothing holds the sign-out back, so the same expiry now goes through.
  // This shows that the record was the reason for the first refusal.
  await resetRecordsClient(store().loggedInUserDetails!['b-id'])
  expire()
  await waitFor(() => expect(logout).toHaveBeenCalledOnce())
})

it('sends a queued record before logging out, and asks first if that fails', async () => {
  const services = await connectStandIns()
  const { user } = showSidebar('past_sessions')
  async function logOut() {
    await user.click(screen.getByRole('button', { name: 'Dr Asha' }))
    await user.click(screen.getByRole('button', { name: 'Log out' }))
  }
  // The fault has to be set before the record is queued, or it could be sent before the logout is
  // tried.
  services.fail({ path: '/mr/', status: 400 })
  const client = await queueRecord()
  await logOut()
  await screen.findByText(/medical record uploads or changes have not been sent/)
  expect(logout).not.toHaveBeenCalled()

  await user.click(screen.getByRole('button', { name: 'Cancel' }))
  // The second attempt runs without the records fault, so the same queued record can now be sent.
  // The pending counts of zero prove that it was sent and not just skipped.
  services.clearFaults()
  // The fake database does not keep a blob's bytes, so the storage would refuse the file.
  services.fail({ path: '/storage/', status: 204 })
  await logOut()
  await waitFor(() => expect(logout).toHaveBeenCalledOnce())
  expect(await client.getPendingCounts()).toEqual({ documents: 0, cases: 0 })
})

it('offers an update, and installs it on a click', async () => {
  const updates = getPlatform().appUpdates
  const install = vi.spyOn(updates, 'install')
  const onReady = vi.spyOn(updates, 'onUpdateReady')
  const { user } = showSidebar('past_sessions')
  // Runs the callback that was registered last with onUpdateReady, as the platform would when an
  // update is ready.
  act(() => onReady.mock.lastCall![0]())
  await user.click(screen.getByRole('button', { name: /Update ready/ }))
  expect(install).toHaveBeenCalledOnce()
})

it('opens the settings that the URL asks for, and removes the parameter', async () => {
  // Only the modal parameter may go; the session's id has to survive in the address.
  const { currentUrl } = showSidebar('past_sessions', '/session?id=s1&modal=user-defaults')
  await screen.findByText('Settings')
  expect(currentUrl()).toBe('/session?id=s1')
})

it('collapses for the vitals grid, and expands when the Records tab is left', () => {
  showSidebar('past_sessions')
  // Both flags change in one update. The tab list is absent from a collapsed sidebar, so its
  // presence serves as the test for expanded.
  act(() => void useAppStore.setState({ isRecordsTabActive: true, isVitalsGridOpen: true }))
  expect(screen.queryByRole('tablist')).toBeNull()
  act(() => store().setIsRecordsTabActive(false))
  expect(screen.getByRole('tablist')).toBeDefined()
})

it('stays collapsed after the Records tab for as long as the assistant needs the room', () => {
  showSidebar('past_sessions')
  // The frame is added for its handling of the assistant's room. Its own sidebar is null, so the
  // tab list found below is the one from showSidebar.
  render(<SidebarFrame sidebar={null}>page</SidebarFrame>)
  act(() => void useAppStore.setState({ isRecordsTabActive: true, isVitalsGridOpen: true }))
  act(() => askAiPanelStore.setState({ isOpen: true }))
  act(() => store().setIsRecordsTabActive(false))
  expect(screen.queryByRole('tablist')).toBeNull()
  act(() => askAiPanelStore.setState({ isOpen: false }))
  expect(screen.getByRole('tablist')).toBeDefined()
})

it('is dragged within its limits without rendering the page, and remembers the width', () => {
  const onRender = vi.fn()
  const frame = (
    <SidebarFrame sidebar={null}>
      <Profiler id="page" onRender={onRender} />
    </SidebarFrame>
  )
  const { unmount } = render(frame)
  // The drag moves 500 pixels to the right, from 256 to 756, which is beyond the limit, so the
  // width ends at 480. The single onRender call is the mount; the second render of the frame reads
  // the remembered width.
  fireEvent.mouseDown(screen.getByRole('slider'), { clientX: 256 })
  fireEvent.mouseUp(window, { clientX: 756 })
  expect(onRender).toHaveBeenCalledOnce()
  unmount()
  render(frame)
  expect(screen.getByRole('slider').getAttribute('aria-valuenow')).toBe('480')
})

it('restarts the timeout of a repeated banner', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  render(<TopBannerStrip />)
  // The second banner appears at 800 ms and so lasts until 1800. At 1600 it must still show,
  // although the first one's timeout would have ended at 1000; 200 ms later it is gone.
  for (const wait of [800, 800]) {
    act(() => store().setBannerInfo({ title: 'No sound', bannerTimeout: 1000 }))
    act(() => void vi.advanceTimersByTime(wait))
  }
  expect(screen.getByText('No sound')).toBeDefined()
  act(() => void vi.advanceTimersByTime(200))
  expect(screen.queryByText('No sound')).toBeNull()
})
