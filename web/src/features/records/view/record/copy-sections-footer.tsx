/*
 * Offers up to three actions below a record: select all sections, attach the record, and copy
 * sections. The panel above owns the selection and passes it in with its handlers, so nothing is
 * kept here.
 */
import { counted } from '@common/counted.ts'
import { Button } from '@/core/ui'
import { anchorBelow, TickLabel, type ScribeCopyState } from '../../kit'

interface CopySectionsFooterProps {
  /** Absent where sections can't be copied. */
  copyState: ScribeCopyState | undefined
  /**
   * Absent where the record can't be attached; with neither this nor a copy state there is no
   * footer.
   */
  onAttach: (() => void) | undefined
}

export function CopySectionsFooter({ copyState, onAttach }: CopySectionsFooterProps) {
  if (!copyState && !onAttach) return null
  // Zero means that nothing is ticked: the tick for all is hidden and the button offers to copy
  // all sections. With 2 ticked it offers to copy those 2.
  const count = copyState?.selectedCount ?? 0
  return (
    <footer className="flex shrink-0 flex-wrap items-center justify-end gap-2 border-t px-4 py-2 text-xs">
      {copyState && count > 0 && (
        <TickLabel
          label="Select all sections"
          checked={copyState.allSelected}
          onToggle={copyState.toggleAll}
          className="mr-auto gap-2"
        >
          Select all
        </TickLabel>
      )}
      {onAttach && (
        <Button variant="outline" size="sm" onClick={onAttach}>
          Attach entire record to context
        </Button>
      )}
      {copyState && (
        <Button size="sm" onClick={(event) => void copyState.copy(anchorBelow(event.currentTarget))}>
          {count > 0 ? `Copy ${counted(count, 'section')} to note` : 'Copy all sections to note'}
        </Button>
      )}
    </footer>
  )
}
