/*
 * Builds the sign-in page and runs the sign-in from it. Both buttons start the same flow: the old
 * problem is cleared, the buttons are locked, the host signs in through the browser, and the
 * tokens are handed back to it. The screen does not navigate by itself after a success; a failure
 * ends in the alert line.
 */
import { errorText } from '../../common/error-text.ts'
import { h } from './dom.ts'
import { externalLink, logo, productPicture } from './drawings.ts'
import { factCard } from './fact-card.ts'
import type { View } from './view.ts'

/** Where the doctor signs in through the system's browser. */
export function signInScreen(): View {
  const { authApi } = window
  const login = h('button', { type: 'button', class: 'primary', onclick: () => void signIn() })
  const signUp = h('button', { type: 'button', class: 'link', onclick: () => void signIn() }, 'Sign up.')
  const problem = h('p', { class: 'problem', role: 'alert' })
  const card = factCard()
  const element = h(
    'main',
    { class: 'sign-in' },
    h(
      'div',
      { class: 'form' },
      logo('nalvo.scribe'),
      h(
        'div',
        { class: 'welcome' },
        h('h1', {}, 'Less time on notes.', h('br'), 'More time with patients.'),
        h(
          'p',
          {},
          'NalvoScribe listens to your consultations and writes structured notes for you – automatically.',
        ),
        login,
        h('p', { class: 'sign-up' }, "Don't have an account? ", signUp),
        problem,
      ),
    ),
    h('div', { class: 'about' }, productPicture(), card.element),
  )

  function setBusy(busy: boolean): void {
    // Locking both buttons keeps a second sign-in from starting here while one is open.
    login.disabled = signUp.disabled = busy
    login.replaceChildren(...(busy ? ['Logging in…'] : ['Login with Nalvo', externalLink()]))
  }

  async function signIn(): Promise<void> {
    problem.textContent = ''
    setBusy(true)
    try {
      const { accessToken, refreshToken } = await authApi.startOidcLogin()
      authApi.onAuthSuccess(refreshToken, accessToken)
    } catch (error) {
      // By now the page may have been to the panel and back, and this screen be gone.
      const message = errorText(error)
      // 'Login cancelled by user' matches, so the line stays empty, as signIn left it at the
      // start.
      if (!/abort|cancel/i.test(message)) problem.textContent = message
    }
    setBusy(false)
  }

  // The login button was created without children; this call gives it its first label.
  setBusy(false)
  return { element, stop: card.stop }
}
