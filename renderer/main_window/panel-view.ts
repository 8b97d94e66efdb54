/*
 * Shows how a sign-in in the browser is going. States come from the host through
 * loginPipApi.onState, and each one redraws the same status element, either as waiting or as a
 * failure with a countdown. The countdown is only text: nothing in this view closes the window.
 */
import type { LoginPanelState } from '../../host/bridge/contract.ts'
import { h } from './dom.ts'
import { logo } from './drawings.ts'
import { explainSignInFailure } from './sign-in-failure.ts'
import type { View } from './view.ts'

const errorShownSeconds = 3

/** What the window shows as a small panel, while the doctor signs in in the browser. */
export function panelView(): View {
  const { loginPipApi } = window
  let countdown: number | undefined
  const state = h('div', { class: 'state', role: 'status' })

  function showWaiting(): void {
    const dots = h('span', { class: 'waiting-dots', 'aria-hidden': 'true' }, h('i'), h('i'), h('i'))
    state.replaceChildren(dots, 'Waiting for browser…')
  }

  function showError(message: string): void {
    let seconds = errorShownSeconds
    const closing = h('p', { class: 'closing' })
    // Writes first and counts down after, so the call below shows 3s at once and the ticks show
    // 2s, 1s and then nothing.
    const tell = () => {
      closing.textContent = seconds > 0 ? `This window closes in ${seconds}s` : ''
      seconds--
    }
    tell()
    countdown = window.setInterval(tell, 1000)
    state.replaceChildren(
      h(
        'div',
        { class: 'failure', role: 'alert' },
        h('strong', {}, 'Sign in failed'),
        h('p', {}, explainSignInFailure(message)),
        closing,
      ),
    )
  }

  function follow(next: LoginPanelState): void {
    // Without this the interval of an earlier error would run on, out of reach of stop once
    // countdown is overwritten.
    clearInterval(countdown)
    if (next.type === 'error') showError(next.message)
    else showWaiting()
  }

  // Drawn before subscribing, so the panel is not blank until the host sends a state.
  follow({ type: 'waiting' })
  const unsubscribe = loginPipApi.onState(follow)
  const back = h(
    'button',
    {
      type: 'button',
      class: 'back',
      title: 'Cancel sign in',
      'aria-label': 'Cancel sign in',
      onclick: () => loginPipApi.cancelLogin(),
    },
    '‹',
  )
  return {
    element: h(
      'main',
      { class: 'panel' },
      back,
      logo('NalvoScribe'),
      h('h1', {}, 'Sign in to your NalvoScribe account…'),
      h(
        'p',
        {},
        'NalvoScribe needs to open your browser to sign you in. Complete the sign‑in there and this window will close automatically.',
      ),
      state,
    ),
    stop() {
      unsubscribe()
      clearInterval(countdown)
    },
  }
}
