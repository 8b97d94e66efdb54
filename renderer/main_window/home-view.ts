/*
 * Starts the web application and moves the window to the address it answers with. One message
 * element and one button carry the whole state: launching hides the button, a failure shows the
 * reason and brings the button back. Launching begins as soon as the view is built, and a late
 * answer is dropped once the view has been left.
 */
import { h } from './dom.ts'
import { logo } from './drawings.ts'
import type { View } from './view.ts'

/**
 * Shown to a signed-in doctor when the application could not be loaded: tries again, and gives way to the application
 * once its server runs.
 */
export function homeView(goTo: (route: string) => void): View {
  const { authApi, nalvoscribeWebApi } = window
  const message = h('p', { class: 'launching', role: 'status' })
  const again = h('button', { type: 'button', class: 'primary', onclick: () => void launch() }, 'Try again')
  let shown = true

  async function launch(): Promise<void> {
    again.hidden = true
    message.className = 'launching'
    message.setAttribute('role', 'status')
    message.textContent = 'Launching nalvoscribe-web...'
    try {
      const url = await nalvoscribeWebApi.start()
      if (shown) location.replace(url)
    } catch (error) {
      showProblem(error, 'Failed to start nalvoscribe-web')
    }
  }

  async function logout(): Promise<void> {
    try {
      await authApi.logout()
      // '/' is no route of its own, so main.ts falls back to the sign-in screen.
      goTo('/')
    } catch (error) {
      showProblem(error, 'Logout failed')
    }
  }

  function showProblem(error: unknown, unexplained: string): void {
    message.className = 'problem'
    message.setAttribute('role', 'alert')
    // An Error with an empty message falls through to the general text, as does a thrown value
    // that is not an Error.
    message.textContent = (error instanceof Error && error.message) || unexplained
    again.hidden = false
  }

  void launch()
  return {
    element: h(
      'main',
      { class: 'home' },
      h(
        'header',
        {},
        logo('nalvo.scribe'),
        h('button', { type: 'button', class: 'quiet', onclick: () => void logout() }, 'Logout'),
      ),
      h('div', { class: 'launch' }, message, again),
    ),
    stop: () => void (shown = false),
  }
}
