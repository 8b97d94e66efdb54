/*
 * Checks when the desktop bootstrap shows its children and which token ends up in use. Each test
 * starts with a fresh render whose token read stays pending, so the test itself decides when the
 * stored pair arrives and when the host pushes a setup. The host config outlives a render, so it
 * is emptied before each test.
 */
import { act, cleanup, render, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { currentAccessToken } from '../access-token'
import { setHostConfig } from '../hosts'
import { getAuthTokens, getPlatform, type TokenPair } from '../platform'
import { telemetry } from '../telemetry'
import { DesktopAuthBootstrap } from './desktop-auth-bootstrap'

/**
 * Both are filled in by `beforeEach`: `answerTokens` when the promise is created, `pushSetup` once
 * the component subscribes in its effect.
 */
let pushSetup: (accessToken: string) => void
let answerTokens: (pair: TokenPair | null) => void

beforeEach(() => {
  vi.useFakeTimers()
  setHostConfig({})
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.spyOn(getPlatform().hostBridge, 'onSetup').mockImplementation((handler) => {
    pushSetup = (accessToken) => handler({ accessToken })
    return () => {}
  })
  vi.spyOn(getAuthTokens(), 'getTokens').mockReturnValue(
    new Promise((resolve) => {
      answerTokens = resolve
    }),
  )
  render(<DesktopAuthBootstrap>the application</DesktopAuthBootstrap>)
})
afterEach(() => {
  cleanup()
  vi.restoreAllMocks()
  vi.useRealTimers()
})

const isReady = () => screen.queryByText('the application') !== null

test('renders the application only once the host has sent the token', async () => {
  expect(isReady()).toBe(false)
  await act(async () => answerTokens({ accessToken: 'stored' }))
  expect(isReady()).toBe(true)
  expect(currentAccessToken()).toBe('stored')
})

test('a pushed token overrides the stored one, and the latest push wins', async () => {
  pushSetup('first')
  // A push stores its token but doesn't end the wait, which takes the token answer or the timeout.
  expect(isReady()).toBe(false)
  await act(async () => answerTokens({ accessToken: 'stored' }))
  expect(currentAccessToken()).toBe('first')
  pushSetup('second')
  expect(currentAccessToken()).toBe('second')
})

test('continues after 10 seconds without a response, and reports it', async () => {
  const report = vi.spyOn(telemetry, 'error')
  // The read stays pending here, so only the timer can end the wait: 9999 ms plus 1 ms is exactly
  // the limit.
  await act(() => vi.advanceTimersByTimeAsync(9999))
  expect(isReady()).toBe(false)
  await act(() => vi.advanceTimersByTimeAsync(1))
  expect(isReady()).toBe(true)
  expect(report).toHaveBeenCalledWith(new Error('Desktop auth bootstrap timed out'), {
    domain: 'auth',
    component: 'auth_bootstrap',
  })
})
