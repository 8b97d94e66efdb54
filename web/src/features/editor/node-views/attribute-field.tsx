// A node's new attributes reach its view after the input event. A plainly controlled field would be reset to the old
// text in between and lose its caret, so these hold their own text.

import { useState, type ComponentProps, type KeyboardEvent } from 'react'
import { cn } from '@/core/ui'
import { cellText } from '@/features/note/blocks'

/** The text to show for an attribute, and its setter. It follows the attribute when that changes from outside. */
export function useAttributeText(attribute: unknown): [string, (text: string) => void] {
  const stored = cellText(attribute)
  const [text, setText] = useState(stored)
  const [lastStored, setLastStored] = useState(stored)
  if (stored !== lastStored) {
    setLastStored(stored)
    setText(stored)
  }
  return [text, setText]
}

/** An input drops line breaks, and "98⏎6" would show as "986". Copied spreadsheet rows have tabs too. */
export const onOneLine = (text: string) =>
  text.replace(/\s*[\r\n\t]+\s*/g, (gap, start: number) =>
    start && start + gap.length < text.length ? ' ' : '',
  )

type FieldProps<Tag extends 'input' | 'textarea'> = Omit<ComponentProps<Tag>, 'value' | 'onChange'> & {
  value: unknown
  onValueChange: (text: string) => void
}

function useBinding(value: unknown, onValueChange: (text: string) => void) {
  const [text, setText] = useAttributeText(value)
  return {
    value: text,
    onChange: ({ target }: { target: { value: string } }) => {
      const line = onOneLine(target.value)
      setText(line)
      onValueChange(line)
    },
  }
}

export function AttributeInput({ value, onValueChange, ...props }: FieldProps<'input'>) {
  const binding = useBinding(value, onValueChange)
  return <input type="text" autoComplete="off" {...props} {...binding} value={onOneLine(binding.value)} />
}

/** A field holds one line, which may wrap. */
function swallowEnter(event: KeyboardEvent): void {
  if (event.key === 'Enter' && !event.nativeEvent.isComposing) event.preventDefault()
}

/** Grows with its text, which wraps but has no line breaks of its own. */
export function AttributeTextarea({ value, onValueChange, className, ...props }: FieldProps<'textarea'>) {
  return (
    <textarea
      rows={1}
      className={cn('field-sizing-content resize-none', className)}
      onKeyDown={swallowEnter}
      {...props}
      {...useBinding(value, onValueChange)}
    />
  )
}
