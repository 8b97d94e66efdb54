/*
 * Runs the permission check through its hook with a stubbed platform answer and reads the outcome
 * from the shared app store: the message and the time after which it closes. The warning's buttons
 * are elements kept in that store, so they are rendered on their own to be pressed. As the tests
 * share the store and the platform object, the warning is cleared before each test and the spies
 * are restored after it.
 */
import { fireEvent, render, renderHook, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getPlatform } from '@/core/platform'
import { PlatformProvider } from '@/core/platform/react'
import { useAppStore } from '@/core/store'
import { useMicrophonePermission } from './microphone-permission'

const audio = getPlatform().audioCapture
const state = () => useAppStore.getState()

const check = (onPermissionChange = vi.fn()) => {
  const { result } = renderHook(() =>
    useMicrophonePermission({ screen_name: 'start_session', onPermissionChange }),
  )
  return result.current.checkMicrophonePermission()
}

/** Presses one of the warning's buttons. */
const press = (label: string) => {
  const { unmount } = render(<PlatformProvider>{state().warningAction}</PlatformProvider>)
  fireEvent.click(screen.getByText(label))
  unmount()
}

beforeEach(() => state().clearWarningInfo())
afterEach(() => vi.restoreAllMocks())

it.each([
  ['granted', undefined, undefined],
  ['prompt', expect.stringContaining('"Allow while visiting this site"'), undefined],
  ['denied', 'Microphone access blocked. Allow it in system settings to record.', 6000],
  ['unsupported', undefined, undefined],
  [new Error('No answer'), 'Unable to access microphone. Please check permissions.', undefined],
] as const)('shows the right message for %s', async (response, message, autoClose) => {
  const ask = vi.spyOn(audio, 'requestPermission')
  if (response instanceof Error) ask.mockRejectedValue(response)
  else ask.mockResolvedValue(response)
  const changed = vi.fn()
  // Only 'granted' passes. 'unsupported' also gives false, though it shows no message.
  expect(await check(changed)).toBe(response === 'granted')
  expect(changed).toHaveBeenCalledWith(response === 'granted')
  expect(state().warningMessage).toEqual(message)
  expect(state().warningAutoCloseMs).toBe(autoClose)
})

it('opens the settings, and asks again from there', async () => {
  const ask = vi.spyOn(audio, 'requestPermission').mockResolvedValue('prompt')
  const open = vi.spyOn(audio, 'openMicrophoneSettings').mockResolvedValue()
  await check()
  // Set before the press, as the button asks again by itself once the settings call has resolved.
  ask.mockResolvedValue('denied')
  press('Recheck Access')
  expect(open).toHaveBeenCalledOnce()
  await vi.waitFor(() => expect(state().warningMessage).toMatch(/blocked/))
  press('Open Settings')
  expect(open).toHaveBeenCalledTimes(2)
  ask.mockResolvedValue('granted')
  press('Recheck permission')
  // The first check, "Recheck Access" and "Recheck permission" make three; "Open Settings" does
  // not ask.
  await vi.waitFor(() => expect(ask).toHaveBeenCalledTimes(3))
  expect(state().warningMessage).toBeUndefined()
})
