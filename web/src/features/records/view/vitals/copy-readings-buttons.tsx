/*
 * Copies the selected vitals to the note, with either their latest readings or the earlier ones
 * too. The latest are already in the rows, while the earlier ones are first completed through
 * `trends`, which may have to fetch. One `running` state covers both buttons, so they can't
 * overlap.
 */
import { useState } from 'react'
import { ButtonWrapper } from '@/core/ui'
import {
  anchorBelow,
  gridRowsToCopiedVitals,
  gridRowsToCopiedVitalsWithReadings,
  hasValue,
  singleReadingsText,
  useCopyToNote,
  useSmartRecordsActions,
  type CopyAnchor,
  type SmartTableRow,
} from '../../kit'
import type { VitalTrends } from './vital-trends'

/** One line for each row with a reading: "Hb: 10.5 g/dL (05 Mar 24), 11 g/dL (01 Jan 24) (Ref: 12-16)". */
const allReadingsText = (rows: readonly SmartTableRow[]) =>
  rows
    .flatMap((row) => {
      // Empty cells go first, so the range below comes from the first reading that has a value.
      const readings = row.cells.filter(hasValue)
      // A reading's own unit wins over the row's. An empty date leaves out its brackets: "11
      // g/dL".
      const texts = readings.map(
        ({ value, unit, date }) => `${value} ${unit || row.unit}${date && ` (${date})`}`,
      )
      const range = readings[0]?.refRange
      return readings.length > 0 ? `${row.name}: ${texts.join(', ')}${range ? ` (Ref: ${range})` : ''}` : []
    })
    .join('\n')

interface CopyReadingsButtonsProps {
  /** The selected ones. */
  rows: readonly SmartTableRow[]
  trends: VitalTrends
  onCopied: () => void
}

type Mode = 'single' | 'all'

export function CopyReadingsButtons({ rows, trends, onCopied }: CopyReadingsButtonsProps) {
  const { copy, canCopy } = useCopyToNote()
  const { onToast } = useSmartRecordsActions()
  const [running, setRunning] = useState<Mode | null>(null)

  async function copyAll(anchor: CopyAnchor): Promise<boolean> {
    // All or nothing: one failed row gives null, and no partial history is copied.
    const complete = await trends.complete(rows)
    if (complete) return copy(allReadingsText(complete), anchor, gridRowsToCopiedVitalsWithReadings(complete))
    onToast("Couldn't load the earlier readings. Please try again.", 'error')
    return false
  }
  const copyLatest = (anchor: CopyAnchor) =>
    copy(singleReadingsText(rows), anchor, gridRowsToCopiedVitals(rows))

  async function run(mode: Mode, anchor: CopyAnchor): Promise<void> {
    setRunning(mode)
    try {
      // A false result, as after a failed load, doesn't count as copied.
      if (await (mode === 'all' ? copyAll : copyLatest)(anchor)) onCopied()
    } finally {
      // Runs after an error too, or both buttons would stay disabled.
      setRunning(null)
    }
  }
  // The anchor is taken during the click, because React clears `currentTarget` once the handler is
  // done.
  const button = (mode: Mode, label: string) => (
    <ButtonWrapper
      size="sm"
      variant={mode === 'all' ? 'outline' : 'primary'}
      disabled={!canCopy || rows.length === 0 || running !== null}
      isLoading={running === mode}
      onClick={(event) => void run(mode, anchorBelow(event.currentTarget)).catch(console.error)}
    >
      {label}
    </ButtonWrapper>
  )
  return (
    <>
      {button('all', 'Copy all readings')}
      {button('single', 'Copy reading')}
    </>
  )
}
