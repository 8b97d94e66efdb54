/*
 * Draws the entries of the picker's list: `ResultOption` is the selectable shell, which
 * `PatientResultRow` fills with a patient and the results view also uses for its two actions. The
 * parent owns the active index; a row only reports the pointer and clicks. Its element id comes
 * from `optionId`, through which the search input refers to it.
 */
import { useEffect, type ComponentProps } from 'react'
import { showCurrentRow } from '@/core/input'
import type { SessionPatient } from '@/core/store'
import { Avatar, Hint, SearchHighlight, Skeleton, Spinner } from '@/core/ui'
import { genderLetter, nameInitials } from '@/features/patient'
import { formatPhone } from '@/features/patient/phone'
import { optionId } from './patient-search-box'

interface OptionProps {
  /**
   * The position among all entries, actions included. It must be unique, because the element's id
   * is made from it.
   */
  index: number
  isActive: boolean
  /**
   * Called for every mouse move over the row, so the receiver has to filter and to bear repeats.
   */
  onHover: (index: number) => void
}

/** One entry of the list. The focus stays in the search input, whose arrow keys move through the entries. */
export function ResultOption({
  index,
  isActive,
  onHover,
  ...button
}: OptionProps & ComponentProps<'button'>) {
  // The browser brings a focused element into view by itself, but these rows never take the focus.
  // The active one is therefore looked up by its id.
  useEffect(() => {
    if (isActive) showCurrentRow(document.getElementById(optionId(index)))
  }, [isActive, index])
  // The caller's props are spread first, so they can't replace the role, id or mouse handlers.
  // Preventing the default of mouse down keeps the focus in the search input during a click.
  return (
    <button
      {...button}
      type="button"
      role="option"
      id={optionId(index)}
      tabIndex={-1}
      aria-selected={isActive}
      // Not on mouse enter: scrolling by keyboard moves rows under a resting pointer.
      onMouseMove={() => onHover(index)}
      onMouseDown={(event) => event.preventDefault()}
      className="flex w-full items-center gap-2.5 rounded-sm px-2 py-1.5 text-left aria-selected:bg-ink/10"
    />
  )
}

interface PatientResultRowProps extends OptionProps {
  patient: SessionPatient
  /**
   * Shows a spinner in the place of the UHID.
   */
  isLinking: boolean
  /** Emphasised in the name. */
  query: string
  onSelect: (patient: SessionPatient) => void
}

export function PatientResultRow({ patient, isLinking, query, onSelect, ...option }: PatientResultRowProps) {
  const { username, age, biologicalSex, mobile, ccd, uhid } = patient
  // Missing parts are filtered out before joining, so no separator is left over: an age of 40 with
  // nothing else reads "40 yrs".
  const meta = [age && `${age} yrs`, genderLetter(biologicalSex), formatPhone(mobile, ccd)]
  return (
    <Hint side="right" text={`Add ${username} to this session. You can then view records and add context.`}>
      <ResultOption {...option} onClick={() => onSelect(patient)}>
        <Avatar>{nameInitials(username)}</Avatar>
        <span className="min-w-0 flex-1">
          <span className="block truncate">
            <SearchHighlight
              text={username}
              query={query}
              className="bg-transparent font-semibold text-foreground-primary-default"
            />
          </span>
          <span className="block truncate text-xs text-ink-soft">{meta.filter(Boolean).join(' · ')}</span>
        </span>
        {uhid && !isLinking && <span className="max-w-32 truncate text-xs text-ink-soft">UHID {uhid}</span>}
        {isLinking && (
          <span className="flex items-center gap-1.5 text-xs text-ink-soft">
            <Spinner /> Linking…
          </span>
        )}
      </ResultOption>
    </Hint>
  )
}

/**
 * The widths are passed in so that neighbouring placeholders can differ, as real names do.
 */
export function PatientResultSkeleton({ nameWidth, metaWidth }: { nameWidth: string; metaWidth: string }) {
  return (
    <div className="flex h-12 items-center gap-2.5 px-2">
      <Skeleton className="size-8 rounded-full" />
      <div className="flex-1 space-y-1.5">
        <Skeleton className="h-3" style={{ width: nameWidth }} />
        <Skeleton className="h-2.5" style={{ width: metaWidth }} />
      </div>
    </div>
  )
}
