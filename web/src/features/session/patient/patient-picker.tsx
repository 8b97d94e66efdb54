/*
 * Shows the session's patient as a chip, or a search box while none is linked, above one popover
 * that holds the search results, the add form or the edit form. Typed text goes through
 * `changeSearch` to `usePatientSearch`, whose matches come back by way of the store and are
 * narrowed to `list`. The keyboard handler here and the rows in the popover share `activeIndex`,
 * so both must count the entries alike. A choice ends in `linkPatient`, which is loaded with the
 * views on demand. The outer component only preloads and sets the key, and the inner one holds the
 * state.
 */
import { useEffect, useRef, useState, type KeyboardEvent } from 'react'
import { useAppStore, useSession, type SessionPatient } from '@/core/store'
import { logBlocked, telemetry } from '@/core/telemetry'
import { cn, isToast, onDemand, Popover, PopoverAnchor, PopoverContent, useLatest } from '@/core/ui'
import { usePatientByOid, usePatientProfile } from '@/features/patient'
import { firstIdOf } from '@/features/recording/engine'
import { PatientChip } from './patient-chip'
import { PatientSearchBox } from './search/patient-search-box'
import { MIN_QUERY_LENGTH, usePatientSearch } from './search/use-patient-search'
import { useRecentPatients } from './search/use-recent-patients'
import { useSlashHotkey } from './search/use-slash-hotkey'

/**
 * Each caller imports the same module, which the browser loads once, so the three views and
 * `linkPatient` share one download.
 */
const loadViews = () => import('./picker-views')
const PatientSearchResults = onDemand(async () => (await loadViews()).PatientSearchResults)
const PatientFormView = onDemand(async () => (await loadViews()).PatientFormView)
const AbhaPatientDialog = onDemand(async () => (await loadViews()).AbhaPatientDialog)

function preloadViews(): void {
  for (const view of [PatientSearchResults, PatientFormView, AbhaPatientDialog]) view.preload()
}

/** Several matches that have just appeared can't have been read: Enter was meant to search. */
const READING_MS = 400

interface PatientPickerProps {
  sessionId: string
  disabled?: boolean
  /**
   * Called in place of opening the popover when the box or chip is clicked while `disabled` is
   * set.
   */
  onDisabledClick?: (() => void) | undefined
  /** Set while a recording can start; "Save and start" calls it. */
  onStartRecording?: (() => void) | undefined
}

/** The session's patient: a search box until one is linked, then a chip that opens their details. */
export function PatientPicker(props: PatientPickerProps) {
  // The views are fetched a second after mounting, so they don't compete with the first render and
  // are usually there before the first click. Unmounting earlier cancels it.
  useEffect(() => {
    const timer = setTimeout(preloadViews, 1000)
    return () => clearTimeout(timer)
  }, [])
  // A form that was opened for one session must never save into another.
  return <SessionPatientPicker key={firstIdOf(props.sessionId)} {...props} />
}

function SessionPatientPicker(props: PatientPickerProps) {
  const { sessionId, disabled = false } = props
  const [isOpen, setIsOpen] = useState(false)
  // Closing resets nothing, so the popover keeps its content while it fades out.
  const [view, setView] = useState<'search' | 'add' | 'edit'>('search')
  // `select` needs the view as it is after its awaits, when the `view` of the render it was
  // created in may be outdated.
  const latestView = useLatest(view)
  const [searchText, setSearchText] = useState('')
  // Counts the patients first, then "Add new patient", then "Add via ABHA". With three patients
  // the actions are 3 and 4; with none they are 0 and 1, so Enter after a search without matches
  // opens the add form.
  const [activeIndex, setActiveIndex] = useState(0)
  const [isAbhaOpen, setIsAbhaOpen] = useState(false)
  const trigger = useRef<HTMLDivElement>(null)

  const sessionCopy = useSession(sessionId, (session) => session?.patient_details)
  // The shared record is preferred to the copy in the session, which serves until there is one.
  const stored = usePatientByOid(sessionCopy?.oid) ?? sessionCopy
  const linking = useSession(sessionId, (session) => session?.ui.patient_being_linked ?? null)
  // While another patient is being linked, the previous one is no longer the doctor's choice
  const patient = stored?.username && !linking ? stored : null
  const isChanging = useSession(sessionId, (session) => session?.ui.is_patient_changing ?? false)
  const profile = usePatientProfile(patient?.oid, isOpen && !isChanging)
  const recent = useRecentPatients(isOpen && !patient)
  const search = usePatientSearch()
  const matches = useAppStore((state) => state.searchedPatientsList)
  // When several matches arrived, or -Infinity if Enter needs no delay: the time since then is
  // infinite and passes the check. With five matches at 10,000 ms, Enter at 10,250 is ignored and
  // at 10,400 it selects. A single match can be taken at once.
  const matchedAt = useRef(-Infinity)
  useEffect(() => {
    matchedAt.current = matches.length > 1 ? performance.now() : -Infinity
  }, [matches])

  const query = searchText.trim()
  const isShowingRecent = query.length < MIN_QUERY_LENGTH
  const isSearching = !isShowingRecent && search.isLoading
  // The store keeps the previous matches until the next search ends. Without the empty list in
  // between, Enter could link somebody who matched the earlier text.
  const list = isShowingRecent ? (recent ?? []) : isSearching ? [] : matches

  const log = (name: string, more?: object) =>
    telemetry.log({ name, properties: { session_id: sessionId, ...more } })
  const close = () => setIsOpen(false)
  // The active index goes back to 0 because the old one would point at an unrelated entry of the
  // next list.
  const changeSearch = (text: string) => {
    setSearchText(text)
    setActiveIndex(0)
    search.searchPatients(text)
  }
  // The click is logged before the check of `disabled`, so a blocked one leaves both events.
  // Opening clears the search, since closing leaves the old text and view in place.
  const toggle = (next: 'search' | 'edit') => {
    log(`patient_${next}_clicked`, patient ? { patient_oid: patient.oid } : {})
    if (disabled) {
      logBlocked(`patient_${next}`, sessionId, 'disabled')
      return props.onDisabledClick?.()
    }
    if (isOpen) return close()
    changeSearch('')
    setView(next)
    setIsOpen(true)
  }
  // If linking doesn't succeed, the popover stays open for another choice.
  const select = async (chosen: SessionPatient) => {
    const { linkPatient } = await loadViews()
    // Meanwhile the doctor may have begun to enter a new patient instead
    if ((await linkPatient(sessionId, chosen)) && latestView.current === 'search') close()
  }
  const addNew = () => {
    log('patient_add_new_clicked')
    setView('add')
  }
  // The dialog is rendered beside the popover's content and not within it, so it survives the
  // closing.
  const addViaAbha = () => {
    log('patient_add_via_abha_clicked')
    close()
    setIsAbhaOpen(true)
  }
  const onSearchKeyDown = (event: KeyboardEvent) => {
    // While an input method is composing, Enter confirms the characters and must not choose a
    // patient. Other keys are left to the input.
    if (event.nativeEvent.isComposing || !['ArrowDown', 'ArrowUp', 'Enter'].includes(event.key)) return
    event.preventDefault()
    // Nothing is listed during a search, so the keys are swallowed and the index stays as it is.
    if (isSearching) return
    // Whoever presses an arrow key has seen the list, so the next Enter counts without delay.
    if (event.key !== 'Enter') matchedAt.current = -Infinity
    else if (performance.now() - matchedAt.current < READING_MS) return
    const active = list[activeIndex]
    // The index stops at both ends and doesn't wrap. `active` is undefined on the two actions,
    // which the last two branches tell apart by the index.
    if (event.key === 'ArrowDown') setActiveIndex(Math.min(activeIndex + 1, list.length + 1))
    else if (event.key === 'ArrowUp') setActiveIndex(Math.max(activeIndex - 1, 0))
    else if (active) void select(active)
    else if (activeIndex === list.length) addNew()
    else addViaAbha()
  }
  useSlashHotkey(!patient && !disabled && !isOpen, () => toggle('search'))

  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <h1 className="sr-only">Consultation</h1>
      <PopoverAnchor ref={trigger} className="flex max-w-full self-start">
        {patient ? (
          <PatientChip
            patient={patient}
            isActive={isOpen}
            disabled={disabled}
            onClick={() => toggle('edit')}
          />
        ) : (
          <PatientSearchBox
            isSearchOpen={isOpen && view === 'search'}
            disabled={disabled}
            linkingName={linking?.username}
            searchValue={searchText}
            isSearching={isSearching}
            activeIndex={activeIndex}
            onToggle={() => toggle('search')}
            onClose={close}
            onSearchChange={changeSearch}
            onSearchKeyDown={onSearchKeyDown}
          />
        )}
      </PopoverAnchor>
      <PopoverContent
        align="start"
        aria-label="Patient"
        className={cn(
          'flex max-h-(--radix-popover-content-available-height) max-w-[calc(100vw-1rem)] flex-col p-0',
          view === 'search' ? 'w-104' : 'w-96',
        )}
        onOpenAutoFocus={(event) => event.preventDefault()}
        onCloseAutoFocus={() => {
          // The focus goes back to the box or chip only if nothing else has taken it. A click into
          // another field that closed the popover keeps the focus there.
          const focused = document.activeElement
          if (focused === document.body || focused === trigger.current)
            trigger.current?.querySelector('button')?.focus()
        }}
        onInteractOutside={(event) => {
          // The search input lies in the anchor, outside the content, so a click into it would
          // otherwise close the popover. A click on the chip would close it too, and `toggle`
          // would then open it again.
          if (trigger.current?.contains(event.target as Node) || isToast(event.target)) event.preventDefault()
        }}
      >
        {view === 'search' ? (
          <PatientSearchResults
            query={query}
            patients={list}
            linkingOid={linking?.oid}
            isSearching={isSearching}
            isShowingRecent={isShowingRecent}
            isLoadingRecent={isShowingRecent && recent === null}
            hasSearchError={search.error !== undefined}
            activeIndex={activeIndex}
            onActiveIndexChange={setActiveIndex}
            onSelect={(chosen) => void select(chosen)}
            onAddNewPatient={addNew}
            onAddViaAbha={addViaAbha}
          />
        ) : (
          <PatientFormView
            key={view}
            sessionId={sessionId}
            patient={view === 'edit' ? (profile ?? patient) : null}
            isFullProfile={view === 'edit' && profile !== null}
            isChanging={isChanging}
            searchValue={query}
            onClose={close}
            onStartRecording={props.onStartRecording}
          />
        )}
      </PopoverContent>
      {isAbhaOpen && <AbhaPatientDialog sessionId={sessionId} open onOpenChange={setIsAbhaOpen} />}
    </Popover>
  )
}
