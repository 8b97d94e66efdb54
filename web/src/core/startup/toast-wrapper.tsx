import type { CSSProperties, MouseEvent } from 'react'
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
  ['--width', 'min(356px, 50vw - 240px)'],
  // The close button is on the right, as everywhere else.
  ['--toast-close-button-start', 'unset'],
  ['--toast-close-button-end', '0'],
  ['--toast-close-button-transform', 'translate(35%, -35%)'],
]) as CSSProperties

/** Dialogs that fill the window have no buttons at the left, below the middle. */
const BESIDE_WIDE_DIALOG =
  '[body:has([data-size=xl])_&]:top-72! [body:has([data-size=xl])_&]:right-auto! [body:has([data-size=xl])_&]:left-2!'

/** Closing a toast leaves the focus where the doctor types. */
function keepFocus(event: MouseEvent): void {
  if (event.target instanceof Element && event.target.closest('[data-close-button]')) event.preventDefault()
}

/**
 * Where the page's toasts appear: at the right, below the bars of a session, and ending above its footer. They are narrow
 * enough to leave a dialog's buttons free.
 */
export function ToastWrapper() {
  const { theme } = useTheme()
  return (
    <div role="presentation" className="contents" onMouseDown={keepFocus}>
      <Toaster
        position="top-right"
        className={BESIDE_WIDE_DIALOG}
        offset={{ top: 208, right: 16 }}
        visibleToasts={2}
        theme={theme.includes('dark') ? 'dark' : 'light'}
        richColors
        closeButton
        expand
        style={colours}
        // A modal dialog disables pointer events on everything else.
        toastOptions={{
          className: 'pointer-events-auto font-sans! shadow-overlay!',
          // A long list would cover the session's footer
          descriptionClassName: 'max-h-[calc(100dvh-23rem)] not-has-[button]:overflow-y-auto',
        }}
      />
    </div>
  )
}
