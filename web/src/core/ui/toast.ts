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

/**
 * By id, the library's id for the next toast, once one has gone. A toast that is shown with the id of one that still fades
 * out would go with it.
 */
const nextIds = new Map<string, string>()
const libraryIdOf = (id: string) => nextIds.get(id) ?? id

function withLibraryId({ id, onDismiss }: ToastOptions) {
  if (id === undefined) return {}
  const libraryId = libraryIdOf(id)
  const end = () => {
    if (libraryId === libraryIdOf(id)) nextIds.set(id, crypto.randomUUID())
  }
  return {
    id: libraryId,
    onAutoClose: end,
    onDismiss() {
      end()
      onDismiss?.()
    },
  }
}

export function show(kind: ToastKind, text: ReactNode, options: ToastOptions = {}): void {
  const { untilDismissed, ...others } = options
  toast[kind](text, {
    ...others,
    ...withLibraryId(options),
    ...(untilDismissed && { duration: Infinity }),
  })
}

const showAs = (kind: ToastKind) => (text: ReactNode, options?: ToastOptions) => show(kind, text, options)

export const success = showAs('success')
export const error = showAs('error')
export const info = showAs('info')
export const warning = showAs('warning')

/** Shows a card of its own among the toasts until `dismiss` removes it. */
export const custom = (card: ReactElement, id: string) => {
  toast.custom(() => card, { ...withLibraryId({ id }), duration: Infinity })
}

/** Removes the toast with this id, or all. */
export const dismiss = (id?: string) => {
  toast.dismiss(id && libraryIdOf(id))
  if (id) nextIds.set(id, crypto.randomUUID())
}
