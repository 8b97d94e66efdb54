// The two panels from which whole sections are copied: a FHIR record's, and a published note's.
import { useCallback, useState, type ReactNode } from 'react'
import { counted } from '@common/counted.ts'
import { formatFhirDate, type PrescriptionConversion } from '../../fhir'
import {
  EmptyStateArt,
  PanelState,
  toggled,
  Typography,
  type CopyAnchor,
  type ScribeCopyState,
  type ScribeDocumentRequest,
} from '../../kit'
import { joinWithDots, SourceChip, type RecordOrigin } from '../labels'
import { Panel, type PanelProps } from '../panel'
import { SectionCard } from '../sections/section-card'
import type { ViewActions } from '../view-props'
import { NO_TICKS, useTicks } from '../state/use-ticks'
import { CopySectionsFooter } from './copy-sections-footer'

/**
 * What the two panels have in common: the record's origin for the source chip, and the parts of
 * the frame that they pass on unchanged.
 */
interface SectionPanelProps extends RecordOrigin, Pick<PanelProps, 'title' | 'onBack' | 'onViewOriginal'> {
  /** The record's, as the list shows it. */
  date: string
  /** Receives the name under which the record is attached. */
  onAttach?: (name: string) => void
}

/**
 * Without onCopySections the cards can't be selected and the footer offers no copying.
 */
interface PrescriptionSectionsPanelProps extends SectionPanelProps {
  conversion: PrescriptionConversion
  onCopySections?: ViewActions['onCopyPrescriptionSections']
}

/**
 * Shows the converted sections as cards and lets the user tick and copy them. The ticks are a set
 * of section keys from useTicks; cards toggle single keys, while the footer toggles all or copies.
 * No ticks means all sections when copying, so an empty set is a valid choice and not an error.
 */
export function PrescriptionSectionsPanel(props: PrescriptionSectionsPanelProps) {
  // What is left in panel, the title and the two navigation callbacks, goes to the frame as it is.
  const { conversion, date: recordDate, typeCode, source, onAttach, onCopySections, ...panel } = props
  const { header, sections, notShown } = conversion
  const [selected, setSelected] = useTicks()
  // A stable function that works from the latest set, so ticking one card doesn't render the other
  // memoised cards again.
  const toggle = useCallback((key: string) => setSelected((keys) => toggled(keys, key)), [setSelected])
  // Without any, its vitals would be copied as today's
  const date = formatFhirDate(header.date) || recordDate
  // Names what the conversion left out, so that a reader doesn't take the sections for the whole
  // record. It is empty when nothing was left out, and otherwise also serves as the text of the
  // empty panel.
  const notShownText =
    notShown.length > 0 ? `Also in this record, but not shown here: ${notShown.join(', ')}` : ''
  const total = sections.length
  // True for zero sections as well, but then the footer isn't rendered.
  const allSelected = selected.size === total

  // Resolves to whether the copy went through. If the host's handler rejects, the error passes to
  // the caller and the ticks stay.
  async function copy(anchor?: CopyAnchor): Promise<boolean> {
    // Filtering the sections, not listing the ticks, keeps the record's order: ticking the third
    // and then the first copies the first before the third.
    const chosen = sections.filter(({ key }) => selected.size === 0 || selected.has(key))
    // Only an explicit false counts as not copied; a handler that returns nothing counts as
    // success.
    const isCopied = (await onCopySections?.(chosen, anchor, date)) !== false
    // After a failed copy the ticks stay, so the user can try again without choosing anew.
    if (isCopied) setSelected(NO_TICKS)
    return isCopied
  }
  // With 1 of 3 ticked this ticks all 3; pressed again, it clears them.
  const toggleAll = () => setSelected(allSelected ? NO_TICKS : new Set(sections.map(({ key }) => key)))

  return (
    <Panel
      {...panel}
      badge={<SourceChip typeCode={typeCode} source={source} />}
      subLine={joinWithDots(date, total > 0 ? counted(total, 'section') : 'No sections')}
    >
      {total === 0 ? (
        <PanelState
          art={<EmptyStateArt />}
          heading="No structured data"
          text={notShownText || 'This prescription has no sections to show here.'}
        />
      ) : (
        <>
          <div className="min-h-0 flex-1 space-y-2.5 overflow-y-auto p-4 select-none *:max-w-5xl">
            {sections.map((section) => (
              <SectionCard
                key={section.key}
                section={section}
                date={date}
                selected={selected.has(section.key)}
                onToggle={onCopySections && toggle}
              />
            ))}
            {notShownText && (
              <Typography variant="hint" as="p">
                {notShownText}
              </Typography>
            )}
          </div>
          <CopySectionsFooter
            copyState={
              onCopySections && { selectedCount: selected.size, total, allSelected, toggleAll, copy }
            }
            onAttach={onAttach && (() => onAttach(joinWithDots(panel.title, date)))}
          />
        </>
      )}
    </Panel>
  )
}

/**
 * The record's id and the callback for an unavailable note have the types of the host's request,
 * into which they go.
 */
interface ScribeDocumentPanelProps
  extends SectionPanelProps, Pick<ScribeDocumentRequest, 'recordId' | 'onUnavailable'> {
  /**
   * Called during this panel's render, so what it returns becomes part of the panel.
   */
  renderDocument: (request: ScribeDocumentRequest) => ReactNode
}

/** The host renders the note and keeps its selection; this panel puts the header and the footer around it. */
export function ScribeDocumentPanel(props: ScribeDocumentPanelProps) {
  const { recordId, date, typeCode, source, renderDocument, onUnavailable, onAttach, ...panel } = props
  // Null until the host reports its selection through the setter it is given. Until then, and
  // while the note has no sections, there is no footer and so no button to attach the record
  // either.
  const [copyState, setCopyState] = useState<ScribeCopyState | null>(null)
  return (
    <Panel {...panel} badge={<SourceChip typeCode={typeCode} source={source} />} subLine={date}>
      <div className="min-h-0 flex-1 overflow-y-auto">
        {renderDocument({ documentId: recordId, recordId, date, setCopyState, onUnavailable })}
      </div>
      {copyState && copyState.total > 0 && (
        <CopySectionsFooter
          copyState={copyState}
          onAttach={onAttach && (() => onAttach(joinWithDots(panel.title, date)))}
        />
      )}
    </Panel>
  )
}
