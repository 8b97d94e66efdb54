// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest'
import type { BridgeObjects, LoginPanelState } from '../../host/bridge/contract.ts'
import { dotsAround } from './fact-card.ts'
import { homeView } from './home-view.ts'
import { panelView } from './panel-view.ts'
import { signInScreen } from './sign-in-screen.ts'

/**
 * The mocks live for the whole file and beforeEach wipes them, so a test has to set the answers it
 * needs before it uses its view.
 */
const startOidcLogin = vi.fn<BridgeObjects['authApi']['startOidcLogin']>()
const onAuthSuccess = vi.fn<(refreshToken: string, accessToken: string) => void>()
const start = vi.fn<() => Promise<string>>()
/**
 * Set when panelView subscribes, so a test can call it only after building the panel.
 */
let showState: (state: LoginPanelState) => void

beforeEach(() => {
  vi.resetAllMocks()
  Object.assign(window, {
    authApi: { startOidcLogin, onAuthSuccess },
    nalvoscribeWebApi: { start },
    loginPipApi: {
      onState: (handler: typeof showState) => {
        showState = handler
        return () => {}
      },
    },
  })
})

const alertOf = (element: HTMLElement) => element.querySelector('[role=alert]')?.textContent
/**
 * In document order: login and sign up on the sign-in screen, Logout and Try again on the home
 * view.
 */
const buttons = (element: HTMLElement) => Array.from(element.querySelectorAll('button')).slice(0, 2)

it.each([
  ['[oidc] discovery failed with status 503: ', '[oidc] discovery failed with status 503: '],
  ['Login cancelled by user', ''],
])('ends a sign-in that failed with "%s" by showing "%s"', async (message, shown) => {
  startOidcLogin.mockRejectedValue(new Error(message))
  const { element, stop } = signInScreen()
  buttons(element)[1]!.click()
  // signIn runs up to its first await within the click, so the busy state can be checked without
  // waiting.
  expect(buttons(element).map(({ disabled }) => disabled)).toEqual([true, true])
  expect(buttons(element)[0]!.textContent).toBe('Logging in…')
  await vi.waitFor(() => expect(buttons(element)[0]!.disabled).toBe(false))
  // A cancelled sign-in leaves the alert element in place but empty, hence '' and not undefined.
  expect(alertOf(element)).toBe(shown)
  stop!()
})

it('hands the tokens back, the refresh token first', async () => {
  startOidcLogin.mockResolvedValue({ accessToken: 'a', refreshToken: 'r' } as never)
  const { element, stop } = signInScreen()
  buttons(element)[0]!.click()
  await vi.waitFor(() => expect(onAuthSuccess).toHaveBeenCalledWith('r', 'a'))
  stop!()
})

it('counts down to the end of a failed sign-in', () => {
  vi.useFakeTimers()
  const { element, stop } = panelView()
  // Fake timers have to be on by now, since this call starts the interval. 'refused' matches no
  // known failure and is shown as it is.
  showState({ type: 'error', message: 'refused' })
  expect(alertOf(element)).toBe('Sign in failedrefusedThis window closes in 3s')
  // The first text was written at once, so the ticks at 1 s and 2 s bring 2s and then 1s, and the
  // third empties the line.
  vi.advanceTimersByTime(2000)
  expect(alertOf(element)).toContain('closes in 1s')
  vi.advanceTimersByTime(1000)
  expect(alertOf(element)).toBe('Sign in failedrefused')
  stop!()
  vi.useRealTimers()
})

it('says why the application did not open, and tries again', async () => {
  // The empty Error brings out the general text. The second start never settles, so the view stays
  // at launching and the page is not replaced.
  start.mockRejectedValueOnce(new Error()).mockReturnValueOnce(new Promise(() => {}))
  const { element, stop } = homeView(() => {})
  await vi.waitFor(() => expect(alertOf(element)).toBe('Failed to start nalvoscribe-web'))
  buttons(element)[1]!.click()
  expect(element.querySelector('[role=status]')?.textContent).toBe('Launching nalvoscribe-web...')
  stop!()
})

// Five dots with the chosen one in the middle, shifted at the ends: entry 8 would reach to 10, so
// it gets 4 to 8.
it.each([
  [0, [0, 1, 2, 3, 4]],
  [4, [2, 3, 4, 5, 6]],
  [8, [4, 5, 6, 7, 8]],
])('shows the dots around entry %i of nine', (selected, dots) => {
  expect(dotsAround(selected, 9)).toEqual(dots)
})
