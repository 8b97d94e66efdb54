import type { ReactNode } from 'react'
import { toast } from 'sonner'

interface ToastOptions {
  /** Replaces a visible toast with the same id. */
  id?: string
  description?: ReactNode
  action?: { label: string; onClick: () => void }
  /** Stays until the doctor, or `dismiss`, removes it. */
  untilDismissed?: boolean
  /** For a persistent toast that would cover the relevant controls in the default position. */
  position?: 'bottom-right'
}

type ToastKind = 'success' | 'error' | 'info' | 'warning'

const show =
  (kind: ToastKind) =>
  (text: ReactNode, { untilDismissed, ...options }: ToastOptions = {}) => {
    toast[kind](text, { ...options, ...(untilDismissed && { duration: Infinity }) })
  }

export const success = show('success')
export const error = show('error')
export const info = show('info')
export const warning = show('warning')

/** Removes the toast with this id, or all. */
export const dismiss = (id?: string) => {
  toast.dismiss(id)
}
