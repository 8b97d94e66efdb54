/*
 * Draws one section with its name, an optional checkbox, a copy button and its content. Selection
 * belongs to the parent: the card only reports its key, from the checkbox or from a click on its
 * surface. Copying a single section is independent of that selection and works on cards that can't
 * be selected.
 */
import { Check, Copy } from 'lucide-react'
import { memo, useEffect, useState, type MouseEvent } from 'react'
import { useClipboard } from '@/core/platform'
import { cn } from '@/core/ui'
import { sectionPlainText, type PrescriptionSection } from '../../fhir'
import { IconButton, TickLabel } from '../../kit'
import { isClickOnControl } from '../clicks'
import { SectionBody } from './section-body'

interface SectionCardProps {
  section: PrescriptionSection
  /** The record's, as it is shown. */
  date: string
  selected: boolean
  /** Without it the card can't be selected. */
  onToggle?: (sectionKey: string) => void
}

export const SectionCard = memo(function SectionCard({
  section,
  date,
  selected,
  onToggle,
}: SectionCardProps) {
  const { key, display_name: name } = section
  const title = <h3 className="min-w-0 truncate font-semibold">{name}</h3>
  // A click on a button, link or label is left to that control, or one click could act twice.
  // Dragging over text also ends in a click, so nothing toggles while text is selected.
  const toggleByClick = (event: MouseEvent) => {
    if (!isClickOnControl(event) && !window.getSelection()?.toString()) onToggle?.(key)
  }
  return (
    // Keyboard users select with the checkbox.
    <div
      role="presentation"
      onClick={toggleByClick}
      className={cn(
        '@container rounded-lg border px-3 pt-1.5 pb-3 transition-colors',
        onToggle && 'cursor-pointer',
        selected ? 'border-primary bg-primary/5' : onToggle && 'hover:border-line-strong',
      )}
    >
      <div className="mb-1 flex items-center justify-between gap-2">
        {onToggle ? (
          <TickLabel label={`Select ${name}`} checked={selected} onToggle={() => onToggle(key)}>
            {title}
          </TickLabel>
        ) : (
          title
        )}
        <CopySectionButton section={section} date={date} />
      </div>
      <SectionBody section={section} />
    </div>
  )
})

/**
 * How long the check mark stays after a copy.
 */
const COPIED_MS = 1500

/**
 * Copies the section as plain text and shows a check mark for a moment. The count of copies is
 * both the sign that one succeeded and the trigger of the timer that resets it to 0.
 */
function CopySectionButton({ section, date }: Pick<SectionCardProps, 'section' | 'date'>) {
  const clipboard = useClipboard()
  // A count, so that another copy restarts the timer.
  const [copies, setCopies] = useState(0)
  // Each change of the count clears the old timer first: copies at 0 and 1000 ms keep the mark
  // until 2500 ms, not 1500. The clean-up also runs when the card goes away.
  useEffect(() => {
    if (copies === 0) return undefined
    const timer = setTimeout(() => setCopies(0), COPIED_MS)
    return () => clearTimeout(timer)
  }, [copies])

  async function copy(): Promise<void> {
    // Pasted into today's note, its vitals would pass for today's
    const title = date ? `${section.display_name} (${date})` : section.display_name
    // The title is the first line, followed by the section's lines.
    await clipboard.writeText([title, ...sectionPlainText(section)].join('\n'))
    // Comes after the write, so a copy that was refused shows no check mark.
    setCopies((count) => count + 1)
  }
  return (
    <IconButton
      variant="ghost"
      size="sm"
      color="muted"
      className="-mr-1.5"
      icon={copies > 0 ? <Check className="size-3.5 text-success" /> : <Copy className="size-3.5" />}
      label={copies > 0 ? 'Copied' : `Copy ${section.display_name} section`}
      tooltip={copies > 0 ? 'Copied' : 'Copy section as plain text'}
      onClick={() => void copy().catch(() => {})}
    />
  )
}
