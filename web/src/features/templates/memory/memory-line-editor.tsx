/*
 * Provides the inline text editor for a memory line and the hook that swaps it with the button
 * that opened it. The owner renders either the button or the editor according to `isOpen`, and
 * passes `close` as the editor's `onCancel`. The editor holds only the draft text; saving is left
 * to `onSave`, whose result decides whether it closes or stays open with the text intact.
 */
import { useEffect, useRef, useState, type KeyboardEvent } from 'react'
import { flushSync } from 'react-dom'
import { Button, cn, Textarea } from '@/core/ui'
import { MAX_STATEMENT_LENGTH, normalizeMemoryText } from './memory-rules'

/** The state of an editor that replaces its button. The button gets the focus back when the editor closes. */
export function useLineEditor() {
  const [isOpen, setIsOpen] = useState(false)
  const openerRef = useRef<HTMLButtonElement>(null)
  function close() {
    // Renders the closed state before going on, so that the button is mounted again and its ref is
    // set. With a plain state update the ref would still be null here.
    flushSync(() => setIsOpen(false))
    // After a slow save the doctor may be typing elsewhere.
    if (!(document.activeElement instanceof HTMLTextAreaElement)) openerRef.current?.focus()
  }
  return { isOpen, open: () => setIsOpen(true), close, openerRef }
}

interface MemoryLineEditorProps {
  initialText?: string
  /** Resolves to true when the text was saved; the editor then closes. */
  onSave: (statement: string) => Promise<boolean>
  onCancel: () => void
  saveLabel?: string
  disabled?: boolean
}

export function MemoryLineEditor({
  initialText = '',
  onSave,
  onCancel,
  saveLabel = 'Save',
  disabled = false,
}: MemoryLineEditorProps) {
  const field = useRef<HTMLTextAreaElement>(null)
  const [text, setText] = useState(initialText)
  const [isSaving, setIsSaving] = useState(false)
  // The counter, the limit and the save all use this form, so ' No   jargon ' counts as 9
  // characters.
  const statement = normalizeMemoryText(text)
  const isTooLong = statement.length > MAX_STATEMENT_LENGTH
  // Compares normalized texts, so a change in spacing alone cannot be saved.
  const canSave =
    statement !== '' && !isTooLong && statement !== normalizeMemoryText(initialText) && !isSaving && !disabled

  // On opening, and again after a failed save, which disabled the field.
  useEffect(() => {
    if (isSaving) return
    field.current?.focus()
    field.current?.setSelectionRange(field.current.value.length, field.current.value.length)
  }, [isSaving])

  async function save() {
    // The keyboard shortcut gets here without the button, so the disabled state has to be checked
    // again.
    if (!canSave) return
    setIsSaving(true)
    const saved = await onSave(statement)
    setIsSaving(false)
    if (saved) onCancel()
  }

  function handleKey(event: KeyboardEvent) {
    if (event.key === 'Escape') onCancel()
    if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) void save()
  }

  return (
    <div>
      <Textarea
        ref={field}
        aria-label="Memory text"
        aria-invalid={isTooLong || undefined}
        disabled={isSaving}
        value={text}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={handleKey}
        className="block"
      />
      <div className="mt-2 flex items-center gap-2">
        <span className={cn('mr-auto text-xs tabular-nums', isTooLong ? 'text-danger' : 'text-ink-faint')}>
          {`${statement.length}/${MAX_STATEMENT_LENGTH}`}
        </span>
        <Button variant="outline" size="sm" onClick={onCancel}>
          Cancel
        </Button>
        <Button size="sm" disabled={!canSave} onClick={() => void save()}>
          {isSaving ? 'Saving...' : saveLabel}
        </Button>
      </div>
    </div>
  )
}
