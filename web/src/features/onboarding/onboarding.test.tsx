/*
 * Runs the onboarding page against a test server and checks what the doctor sees and which
 * configuration writes arrive. The page tests go through openApp, which loads the modules afresh
 * and returns the server with helpers to show the page and list the writes. The system checks and
 * the carousel are tested on their own, with fake timers moving them from state to state.
 */
import { act, render, renderHook, screen, waitFor } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { StrictMode } from 'react'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { newSampleDoctor } from '@services/sample/people.ts'
import { createToken } from '@services/sign-in/tokens.ts'
import { TestimonialCarousel } from './welcome/testimonial-carousel'

// The gate keeps its decision in a module variable, which would carry over from one test to the
// next. Resetting works only because openApp imports the modules dynamically.
beforeEach(() => void vi.resetModules())
afterEach(() => void vi.useRealTimers())

async function openApp() {
  const testing = await import('@/core/stand-ins.testing')
  const { connectUserConfig } = await import('@/features/templates/library.testing')
  const server = await connectUserConfig(createToken(newSampleDoctor.uuid))
  const { OnboardingPage } = await import('.')
  // The slide between screens needs a real browser.
  vi.stubGlobal('matchMedia', () => ({ matches: true }))
  // StrictMode runs effects twice on mounting in development, so the exact lists of writes below
  // also show that the gate doesn't save twice.
  const page = (
    <StrictMode>
      <OnboardingPage />
    </StrictMode>
  )
  return {
    server,
    writes: () => testing.configWrites(server),
    show: () => testing.renderPage(page, '/onboarding?ref=x'),
  }
}
const press = async (name: string) => userEvent.click(await screen.findByRole('button', { name }))
/**
 * Inside act, so that state changes made by the timers are rendered before the next expectation.
 */
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms))

it('offers a retry for an unreadable configuration, and decides only once across remounts', async () => {
  const app = await openApp()
  app.server.fail({ path: '/config/', status: 500 })
  const first = app.show()
  await screen.findByText("Your settings couldn't be loaded")
  app.server.clearFaults()
  // Either button may be there by now, depending on whether the configuration has loaded in the
  // meantime.
  await userEvent.click(await screen.findByRole('button', { name: /^Try again|Get started/ }))
  await waitFor(() => expect(app.writes()).toEqual([{ onboarding_step: 'onboarding_started' }]))
  // The page's own query string has to travel with the first write.
  expect(app.server.log.find(({ method }) => method === 'PUT')?.path).toMatch(/\?ref=x$/)
  first.unmount()
  const second = app.show()
  // The store already says "started" at this point. Without the remembered decision, the remounted
  // gate would take that for an earlier visit and leave.
  await press('Get started')
  expect(second.currentUrl()).toBe('/onboarding?ref=x')
})

it.each([
  ['onboarding_started', [{ onboarding_step: 'onboarding_completed' }]],
  ['setup_check_completed', []],
])('leaves for a new session after %s', async (onboarding_step, writes) => {
  const app = await openApp()
  // Only reads are replaced, so writes still reach the server and can be listed.
  app.server.fail({ method: 'GET', path: '/config/', status: 200, body: { data: { onboarding_step } } })
  const page = app.show()
  await waitFor(() => expect(page.currentUrl()).toBe('/new-session'))
  await waitFor(() => expect(app.writes()).toEqual(writes))
})

it('saves the preferences in the order chosen, a custom speciality once and without its comma', async () => {
  const app = await openApp()
  app.show()
  await press('Get started')
  await press('Cardiology')
  // Both spellings are trimmed and become the id custom_ear__nose, one underscore for the comma
  // and one for the run of spaces. The second is therefore a duplicate and isn't added.
  for (const text of [' Ear,  Nose ', 'ear, nose']) {
    await userEvent.click(screen.getAllByText('Select from dropdown')[0]!)
    await userEvent.click(screen.getByText('Add custom'))
    await userEvent.type(await screen.findByPlaceholderText('Type here...'), `${text}{Enter}`)
  }
  // Specialities alone aren't enough to go on; a language is needed too.
  expect(screen.getByRole('button', { name: 'Next' })).toHaveProperty('disabled', true)
  await press('Hindi')
  await press('English')
  // Two languages fill the selection, so the remaining ones are disabled.
  expect(screen.getByRole('button', { name: 'Kannada' })).toHaveProperty('disabled', true)
  await press('Next')
  await waitFor(() =>
    expect(app.writes()).toContainEqual({
      specialization: 'cardiologist,custom_ear__nose',
      sys_info: { consult_language: ['hi', 'en-IN'] },
    }),
  )
  // The service may have derived the doctor's defaults from them
  const latest = () => app.server.log.findLast(({ path }) => path.endsWith('/config/'))
  await waitFor(() => expect(latest()?.method).toBe('GET'))
})

it('completes the checks one by one, times out a silent one, and retries only that one', async () => {
  // Creating the client starts its discovery request.
  vi.stubGlobal('fetch', () => new Promise(() => {}))
  onTestFinished(() => void vi.unstubAllGlobals())
  const { getSDK } = await import('@/features/recording/engine')
  const { useSystemChecks } = await import('./setup-check/use-system-checks')
  // A placeholder until the mocked test starts and replaces it with a function that feeds results
  // to the hook.
  let report = (_type: string, _status?: string) => {}
  vi.spyOn(getSDK(), 'runSystemCompatibilityTest').mockImplementation((onResult) => {
    report = (test_type, status = 'success') => act(() => onResult({ test_type, status } as never))
    return new Promise(() => {})
  })
  vi.useFakeTimers()
  const { result } = renderHook(useSystemChecks)
  const statuses = () => result.current.checks.map(({ status }) => status).join()
  for (const type of ['INTERNET_CONNECTIVITY', 'SYSTEM_INFO', 'MICROPHONE', 'Shared Worker']) report(type)
  await pass(1200)
  expect(statuses()).toBe('passed,passed,running,running')
  // Together with the 1,200 ms above this makes 12 seconds. The check still waiting then counts as
  // failed instead of running on.
  await pass(10_800)
  expect(statuses()).toBe('passed,passed,passed,failed')
  act(() => result.current.retryFailedChecks())
  // A late error for a check that has already passed must not change it, as the retry concerns
  // only the failed one.
  report('INTERNET_CONNECTIVITY', 'error')
  expect(statuses()).toBe('passed,passed,passed,running')
  report('api-access')
  expect(result.current).toMatchObject({ allChecksDone: true, hasFailures: false })
})

it('wraps the carousel around, ignoring a press during the jump, and keeps rotating', async () => {
  vi.useFakeTimers()
  const { container } = render(<TestimonialCarousel items={['a', 'b']} renderItem={(item) => item} />)
  const shown = () => container.querySelector('[aria-hidden=false]')?.textContent
  await pass(5000)
  expect(shown()).toBe('b')
  for (let presses = 0; presses < 2; presses++) act(() => screen.getByLabelText('Next').click())
  // The first press wraps from "b" to "a". Had the second counted as well, "b" would be showing
  // again.
  expect(shown()).toBe('a')
  for (const ms of [500, 100, 5000]) await pass(ms)
  expect(shown()).toBe('b')
})
