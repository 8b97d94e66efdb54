/*
 * A footer button that writes a text to the clipboard and then reads "Copied" for five seconds, or
 * until the text is edited. It asks for the text at the click, not at render.
 */
import { Check, Copy } from 'lucide-react'
import { useState } from 'react'
import { getPlatform } from '@/core/platform'
import { toast, useTimeout } from '@/core/ui'
import { FooterButton } from './session-footer'

const COPIED_FOR_MS = 5000

/**
 * Says "Copied" only once the clipboard write has succeeded; otherwise the doctor would paste the previous
 * note.
 */
export function CopyAllButton(props: {
  getText: () => string
  disabled: boolean
  isEdited?: boolean
  onCopied?: () => void
}) {
  const { getText, disabled, isEdited, onCopied } = props
  const [isCopied, setIsCopied] = useState(false)
  useTimeout(isCopied, COPIED_FOR_MS, () => setIsCopied(false))
  // The clipboard lacks what was edited since
  const [wasEdited, setWasEdited] = useState(isEdited)
  // Set during render, so the old label is not painted first. Only a change to edited resets it; a
  // later save does not.
  if (isEdited !== wasEdited) {
    setWasEdited(isEdited)
    if (isEdited) setIsCopied(false)
  }

  async function copy(): Promise<void> {
    const text = getText()
    // An empty text leaves the clipboard as it was, and onCopied is not called.
    if (!text) return
    try {
      await getPlatform().clipboard.writeText(text)
      setIsCopied(true)
      onCopied?.()
    } catch (error) {
      console.error('Failed to copy', error)
      toast.error('Could not copy. Please try again.')
    }
  }

  return (
    <FooterButton
      label={isCopied ? 'Copied' : 'Copy all'}
      icon={isCopied ? <Check /> : <Copy />}
      disabled={disabled || isCopied}
      onClick={() => void copy()}
    />
  )
}
