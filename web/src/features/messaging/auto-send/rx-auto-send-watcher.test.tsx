/*
 * Drives the watcher's recovery from listener errors through the callbacks it hands to a mocked
 * watch, with sign-in mocked too.
 */
import '../whatsapp.testing'
import { act, waitFor } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import { renderPage } from '@/core/stand-ins.testing'
import { useAppStore } from '@/core/store'
import { RxAutoSendWatcher } from '.'
import { watchCompletedAppointments } from './watch-completed'

/**
 * Hoisted because the mock factories run before the module's constants exist. forceReAuth must
 * stay one function: it is an effect dependency, and a new one per render would reopen the watch.
 */
const { forceReAuth, stop } = vi.hoisted(() => ({ forceReAuth: vi.fn(async () => {}), stop: vi.fn() }))
vi.mock('./watch-completed', () => ({ watchCompletedAppointments: vi.fn(() => stop) }))
vi.mock('@/features/queue', async (original) => ({
  ...(await original<object>()),
  useFirebaseAuth: () => ({ isAuthenticated: true, forceReAuth }),
}))

it('signs in again once after a permission error, but not for other errors or one that persists', async () => {
  useAppStore.getState().setLoggedInUserDetails({ oid: 'doctor', 'b-id': 'clinic' })
  const watch = vi.mocked(watchCompletedAppointments)
  const failWith = (text: string) => act(async () => watch.mock.lastCall![0].onError(new Error(text)))
  const { unmount } = renderPage(<RxAutoSendWatcher />)
  await waitFor(() => expect(watch).toHaveBeenCalledOnce())
  await failWith('The query requires an index')
  expect(forceReAuth).not.toHaveBeenCalled()
  await failWith('Missing or insufficient permissions')
  // The mocked watch never calls onPrimed, so the second permission error finds the one attempt
  // used up. The two watches are the first and the one reopened after signing in.
  await failWith('Missing or insufficient permissions')
  expect(forceReAuth).toHaveBeenCalledOnce()
  expect(watch).toHaveBeenCalledTimes(2)
  unmount()
  expect(stop).toHaveBeenCalled()
})
