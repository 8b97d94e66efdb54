/*
 * Draws the popover's search view: recent patients or matches, placeholders while waiting, and two
 * actions that are offered in every state. It decides nothing about the search itself; the parent
 * passes the list, the flags and the active index, and gets choices and pointer moves back through
 * callbacks. The entries must be numbered as the parent's keyboard handler counts them.
 */
import { IdCard, Plus } from 'lucide-react'
import { useMeantMove } from '@/core/input'
import { settings } from '@/core/settings'
import type { SessionPatient } from '@/core/store'
import { Hint } from '@/core/ui'
import { PatientResultRow, PatientResultSkeleton, ResultOption } from './patient-result-row'
import { RESULTS_ID } from './patient-search-box'
import { MAX_MATCHES } from './use-patient-search'

interface PatientSearchResultsProps {
  /**
   * The trimmed text of the search box. It is shown in the messages and emphasised in the matches,
   * but not in recent patients, who weren't found by it.
   */
  query: string
  /** Empty while searching. */
  patients: SessionPatient[]
  /**
   * The patient with this oid shows the progress of linking in their row.
   */
  linkingOid: string | undefined
  isSearching: boolean
  isShowingRecent: boolean
  isLoadingRecent: boolean
  /**
   * Tells a failed search from one without matches, as the list is empty in both cases.
   */
  hasSearchError: boolean
  /** An index into the patients followed by the two actions. */
  activeIndex: number
  onActiveIndexChange: (index: number) => void
  onSelect: (patient: SessionPatient) => void
  onAddNewPatient: () => void
  onAddViaAbha: () => void
}

const heading = 'truncate px-2 pt-1.5 pb-1 text-xs font-medium text-ink-faint'
const actionIcon = 'grid size-8 shrink-0 place-items-center rounded-full border bg-surface [&_svg]:size-4'
const KEY_HINTS = [
  { keys: ['↑', '↓'], action: 'Navigate' },
  { keys: ['↵'], action: 'Select' },
  { keys: ['esc'], action: 'Close' },
]

export function PatientSearchResults(props: PatientSearchResultsProps) {
  const { query, patients, isSearching, isShowingRecent, isLoadingRecent, activeIndex } = props
  // Rows that scroll under a resting pointer can cause mouse events too. Without this check they
  // would take the active row away from the arrow keys.
  const isMeantMove = useMeantMove()
  // Both kinds of waiting show the placeholders, but the heading with the query belongs to a
  // search alone.
  const isWaiting = isSearching || isLoadingRecent
  // Builds the props that every entry shares from its position. With three patients the rows get 0
  // to 2, "Add new patient" gets 3 and "Add via ABHA" 4. No entry is active during a search, in
  // keeping with the input, which then names none and ignores Enter.
  const option = (index: number) => ({
    index,
    isActive: !isSearching && index === activeIndex,
    onHover: (to: number) => isMeantMove() && props.onActiveIndexChange(to),
  })
  // The actions stand below the scrolling part, so they stay in reach however long the list is.
  // That part disappears when it has no children, which happens once recent patients have loaded
  // and there are none. A patient without an oid is keyed by name and position. The hint about
  // further matches appears at exactly 20 patients: the directory is asked for no more than that,
  // so a full list may have been cut off.
  return (
    <>
      <div id={RESULTS_ID} role="listbox" aria-label="Patients" className="flex min-h-0 flex-col">
        {/* The height is fixed: if "Add new patient" moved when patients arrive, a click on it would hit one of them. */}
        <div className="h-64 overflow-y-auto border-b p-1 empty:hidden">
          {isShowingRecent && (isLoadingRecent || patients.length > 0) && (
            <p className={heading}>Recent patients</p>
          )}
          {isWaiting && (
            <>
              {isSearching && <p className={heading}>Searching for “{query}”…</p>}
              <PatientResultSkeleton nameWidth="45%" metaWidth="65%" />
              <PatientResultSkeleton nameWidth="35%" metaWidth="55%" />
            </>
          )}
          {patients.map((patient, index) => (
            <PatientResultRow
              key={patient.oid || `${patient.username}-${index}`}
              {...option(index)}
              patient={patient}
              isLinking={patient.oid === props.linkingOid}
              query={isShowingRecent ? '' : query}
              onSelect={props.onSelect}
            />
          ))}
          {/* Or the doctor registers a second time whoever is not among the first */}
          {patients.length >= MAX_MATCHES && (
            <p className="px-2 py-1.5 text-xs text-ink-soft">
              More patients may match. Type more of the name, or the phone number.
            </p>
          )}
          {!isSearching && !isShowingRecent && patients.length === 0 && (
            <output className="block px-2 py-3 text-ink-soft">
              {props.hasSearchError
                ? 'Could not search right now. You can still add a new patient.'
                : `No patients found for “${query}”`}
            </output>
          )}
        </div>
        <div className="p-1 font-medium">
          <Hint side="right" text="Create a new patient with this name. Age and gender come next.">
            <ResultOption {...option(patients.length)} onClick={props.onAddNewPatient}>
              <span className={actionIcon}>
                <Plus aria-hidden className="text-primary" />
              </span>
              <span className="truncate">{query ? `Add “${query}” as new patient` : 'Add new patient'}</span>
            </ResultOption>
          </Hint>
          <ResultOption {...option(patients.length + 1)} onClick={props.onAddViaAbha}>
            {settings.abha.logo ? (
              <img alt="" src={settings.abha.logo} width={32} height={32} />
            ) : (
              <span className={actionIcon}>
                <IdCard aria-hidden className="text-primary" />
              </span>
            )}
            Add via ABHA
          </ResultOption>
        </div>
      </div>
      <footer className="flex items-center gap-2.5 border-t px-3 py-2 text-xs whitespace-nowrap text-ink-faint">
        <p className="flex-1">Click a patient to add</p>
        {KEY_HINTS.map(({ keys, action }) => (
          <p key={action} className="flex items-center gap-1 max-md:hidden">
            {keys.map((key) => (
              <kbd key={key} className="rounded-xs border bg-sunken px-1 font-sans">
                {key}
              </kbd>
            ))}
            {action}
          </p>
        ))}
      </footer>
    </>
  )
}
