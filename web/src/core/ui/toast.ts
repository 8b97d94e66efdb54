import type { ReactElement, ReactNode } from 'react'
import { toast } from 'sonner'

interface ToastOptions {
  /** Replaces a visible toast with the same id. */
  id?: string
  description?: ReactNode
  action?: { label: string; onClick: () => void }
  /** Stays until the doctor, or `dismiss`, removes it. */
  untilDismissed?: boolean
  onDismiss?: () => void
}

type ToastKind = 'success' | 'error' | 'info' | 'warning'

export function show(kind: ToastKind, text: ReactNode, options: ToastOptions = {}): void {
  const { untilDismissed, ...others } = options
  toast[kind](text, { ...others, ...(untilDismissed && { duration: Infinity }) })
}

const showAs = (kind: ToastKind) => (text: ReactNode, options?: ToastOptions) => show(kind, text, options)

export const success = showAs('success')
export const error = showAs('error')
export const info = showAs('info')
export const warning = showAs('warning')

/** Shows a card of its own among the toasts until `dismiss` removes it. */
export const custom = (card: ReactElement, id: string) => {
  toast.custom(() => card, { id, duration: Infinity })
}

/** Removes the toast with this id, or all. */
export const dismiss = (id?: string) => {
  toast.dismiss(id)
}
