import { useState } from 'react'
import { useIsMounted } from '@/core/ui'
import { useSmartRecordsActions, type CopyAnchor } from './actions'
import type { CopiedVitalRow } from './types'

/** Under the middle of a button: where the host opens its note picker. */
export function anchorBelow(button: Element): CopyAnchor {
  const { left, width, bottom } = button.getBoundingClientRect()
  return { x: left + width / 2, y: bottom }
}

/**
 * Passes text to whichever copy callback the host provided. `copy` returns whether it was accepted, and may
 * throw. It does nothing for a panel that has closed while the text was loading.
 */
export function useCopyToNote() {
  const { onCopyToNote, onCopyVitalsToNote, hasCopyToNote } = useSmartRecordsActions()
  const isMounted = useIsMounted()
  const [isCopying, setCopying] = useState(false)

  async function copy(text: string, anchor: CopyAnchor, rows?: CopiedVitalRow[]): Promise<boolean> {
    if (!isMounted()) return false
    setCopying(true)
    try {
      if (!onCopyVitalsToNote) return (await onCopyToNote(text, anchor, rows)) !== false
      await onCopyVitalsToNote(text)
      return true
    } finally {
      setCopying(false)
    }
  }

  return { copy, isCopying, canCopy: hasCopyToNote || onCopyVitalsToNote !== undefined }
}
