import { useEffect, useRef, type CSSProperties } from 'react'
import { Toaster } from 'sonner'
import { useTheme } from '../ui/theme/theme-provider'

const kinds = { success: 'success', error: 'danger', warning: 'warning', info: 'info' }

const colours = Object.fromEntries([
  ...Object.entries(kinds).flatMap(([kind, role]) => [
    [`--${kind}-bg`, `var(--color-${role}-soft)`],
    [`--${kind}-border`, `var(--color-${role}-line)`],
    [`--${kind}-text`, `var(--color-${role}-strong)`],
  ]),
  ['--normal-bg', 'var(--color-raised)'],
  ['--normal-border', 'var(--color-line)'],
  ['--normal-text', 'var(--color-ink)'],
  ['--border-radius', 'var(--radius-lg)'],
  // The close button is on the right, as everywhere else.
  ['--toast-close-button-start', 'unset'],
  ['--toast-close-button-end', '0'],
  ['--toast-close-button-transform', 'translate(35%, -35%)'],
]) as CSSProperties

/** Where the page's toasts appear. */
export function ToastWrapper() {
  const { theme } = useTheme()
  const toaster = useRef<HTMLElement>(null)
  useEffect(() => {
    // If it fails to load, toasts stay at their default position.
    import('./toast-placement').then((module) => module.keepToastsOffControls(toaster.current), console.error)
  }, [])
  return (
    <Toaster
      ref={toaster}
      position="top-right"
      // Below the bars at the top: "You're offline" stays on screen, and must not cover the recording's buttons
      // or the editor's toolbar. A side panel that has no such bars sets its own distance.
      offset={{ top: 'var(--toast-top, 208px)' }}
      theme={theme.includes('dark') ? 'dark' : 'light'}
      richColors
      closeButton
      expand
      style={colours}
      // A modal dialog disables pointer events on everything else.
      toastOptions={{ className: 'pointer-events-auto font-sans! shadow-overlay!' }}
    />
  )
}
