/* oxlint-disable react/no-array-index-key -- a preview never changes */
import { useState } from 'react'
import { Button, cn } from '@/core/ui'
import type { SectionPreview } from '../types'

interface SuggestionPreviewProps {
  preview: SectionPreview
  /** How many rows show until the preview is expanded. */
  limit: number
  /**
   * Strikes through the rows and lines, but not the table's header.
   */
  struck?: boolean
}

export function SuggestionPreview({ preview: { lines, table }, limit, struck }: SuggestionPreviewProps) {
  const [isExpanded, setExpanded] = useState(false)
  // With a table, only its rows count towards the limit, and the lines beside it are shown in
  // full. Six rows at a limit of 4 show four and "2 more"; a seventh piece of text in the lines
  // changes neither number.
  const count = (table?.rows ?? lines).length
  const shown = isExpanded ? count : limit
  // Expected in the plural: the label for a single hidden row drops a final "s", so five lines at
  // a limit of 4 read "1 more line".
  const noun = table?.rowNoun ?? 'lines'
  const look = cn(struck && 'text-ink-faint line-through')
  // A table without rows still renders, since its column headings say what the section would hold.
  if (!count && !table) return null

  return (
    <div className="text-[13px] leading-5">
      {table && (
        <table>
          <thead>
            <tr>
              {table.columns.map((label, column) => (
                <th key={column}>{label}</th>
              ))}
            </tr>
          </thead>
          <tbody className={look}>
            {table.rows.slice(0, shown).map((cells, row) => (
              <tr key={row}>
                {cells.map((text, column) => (
                  <td key={column}>{text}</td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      )}
      {/* Beside a table, these are what the doctor has typed in its section */}
      {(table ? lines : lines.slice(0, shown)).map((line, row) => (
        <div key={row} className={look}>
          {line}
        </div>
      ))}
      {count > limit && (
        <div className="mt-1 flex items-center gap-2 text-xs text-ink-faint select-none">
          {isExpanded
            ? `${count} ${noun}`
            : `${count - limit} more ${count - limit === 1 ? noun.replace(/s$/, '') : noun}`}
          <Button
            variant="link"
            size="sm"
            aria-expanded={isExpanded}
            onClick={() => setExpanded(!isExpanded)}
          >
            {isExpanded ? 'Show less' : `Show all ${count}`}
          </Button>
        </div>
      )}
    </div>
  )
}
