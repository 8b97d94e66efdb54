/*
 * Lets the doctor link one of the patient's past sessions to the current one. A click on the
 * button or on a chip fetches the history first, and the popover opens only once the answer is in.
 * The choice goes to the handlers of context-links, and the chips are drawn from the links that
 * useSessionContextLinks returns, so no copy of the linked session is kept here.
 */
import { CloudOff, History } from 'lucide-react'
import { useState, type ComponentProps } from 'react'
import { useSession } from '@/core/store'
import { formatDateTime, Popover, PopoverAnchor } from '@/core/ui'
import { CONSULTATION_MODES } from '@/core/user-config'
import { fetchPatientSessions, type SessionHistoryEntry } from '../patient-sessions'
import {
  ContextActionButton,
  ContextChip,
  ContextPicker,
  ContextPickerEmptyState,
  ContextPickerHeader,
  ContextPickerOption,
} from './context-controls'
import {
  handleRemoveLinkedSession,
  handleReplaceLinkedSession,
  useSessionContextLinks,
} from './context-links'

/**
 * More are asked for than are shown: of a history of seven, the popover lists the first five and
 * leaves out the last two.
 */
const FETCHED = 10
const OFFERED = 5

/**
 * An entry without a creation time is passed on as an empty string. If no date comes back, the
 * label falls back to the general wording.
 */
function sessionLabel({ created_at = '' }: SessionHistoryEntry): string {
  const { date } = formatDateTime(created_at)
  return date ? `Session on ${date}` : 'Linked session'
}

/** The toolbar's link to one of the patient's past sessions. It is keyed by the patient. */
export function PastSessionLink({ sessionId, patientOid }: { sessionId: string; patientOid: string }) {
  const patientName = useSession(sessionId, (session) => session?.patient_details?.username ?? '')
  const { linkedSessions } = useSessionContextLinks(sessionId)
  // Goes from closed to loading to open. The controls look active from the click on, but the
  // popover shows only in the last state, so it never appears before there is a result.
  const [picker, setPicker] = useState<'closed' | 'loading' | 'open'>('closed')
  // Null before the first fetch as well as after a failed one. Only the second is seen, because
  // the popover opens after this has been set.
  const [sessions, setSessions] = useState<SessionHistoryEntry[] | null>(null)
  const isActive = picker !== 'closed'

  async function openPicker(): Promise<void> {
    // A second click during the fetch is ignored, so two answers can't compete for the list.
    if (!patientOid || isActive) return
    setPicker('loading')
    const history = await fetchPatientSessions(
      { sessionId, patientOid, count: FETCHED },
      'get patient session history',
    )
    // Without a history this becomes null, which the popover shows as a failure and not as an
    // empty list. Each opening asks again, so closing and reopening it serves as a retry.
    setSessions(history?.sessions ?? null)
    setPicker('open')
  }
  // Serves the first link and a replacement alike. The picker closes at once and does not wait for
  // the request.
  const link = (entry: SessionHistoryEntry) => {
    setPicker('closed')
    void handleReplaceLinkedSession(sessionId, entry)
  }

  // The new state that onOpenChange reports can be ignored: the anchor is no trigger, so opening
  // goes through openPicker and what is reported here is a close.
  return (
    <Popover open={picker === 'open'} onOpenChange={() => setPicker('closed')}>
      <PopoverAnchor className="flex min-w-0 gap-2">
        {linkedSessions.map((session) => (
          <LinkedSessionChip
            key={session.txn_id}
            session={session}
            isActive={isActive}
            onReplace={() => void openPicker()}
            onRemove={() => void handleRemoveLinkedSession(sessionId, session.txn_id)}
          />
        ))}
        {linkedSessions.length === 0 && (
          <ContextActionButton
            kind="session"
            label="Link past session"
            isActive={isActive}
            disabled={!patientOid}
            tooltip={
              patientOid
                ? "Add this patient's past sessions as context"
                : 'Add a patient to this session first'
            }
            onClick={() => void openPicker()}
          />
        )}
      </PopoverAnchor>
      <ContextPicker aria-label="Link a past session">
        <LinkPastSessionPopover
          patientName={patientName}
          sessions={sessions}
          linkedId={linkedSessions[0]?.txn_id}
          onSelect={link}
        />
      </ContextPicker>
    </Popover>
  )
}

function LinkedSessionChip({
  session,
  ...chip
}: { session: SessionHistoryEntry } & Omit<ComponentProps<typeof ContextChip>, 'kind' | 'label'>) {
  return <ContextChip kind="session" label={sessionLabel(session)} {...chip} />
}

interface LinkPastSessionPopoverProps {
  patientName: string
  /** Null if they could not be read. */
  sessions: SessionHistoryEntry[] | null
  /**
   * Undefined while nothing is linked, so that no option is marked.
   */
  linkedId: string | undefined
  onSelect: (entry: SessionHistoryEntry) => void
}

function LinkPastSessionPopover({ patientName, sessions, linkedId, onSelect }: LinkPastSessionPopoverProps) {
  // Null has to be told apart from an empty list: calling a failed fetch a first visit would
  // mislead the doctor.
  if (!sessions)
    return (
      <ContextPickerEmptyState
        Icon={CloudOff}
        title="Could not load past sessions"
        description="Check your internet connection and try again."
      />
    )
  if (sessions.length === 0)
    return (
      <ContextPickerEmptyState
        Icon={History}
        title="No session found"
        description={`This is ${patientName}'s first recorded visit. Past sessions will appear here once this one is completed.`}
      />
    )
  // Cut before it is counted, so the line below the list names what is shown: three sessions give
  // "the 3 most recent sessions".
  const offered = sessions.slice(0, OFFERED)
  return (
    <>
      <ContextPickerHeader title="Link a past session" />
      <div role="radiogroup" aria-label="Past sessions" className="-mx-1">
        {offered.map((session) => (
          <PastSessionOption
            key={session.txn_id}
            session={session}
            isLinked={session.txn_id === linkedId}
            onSelect={() => onSelect(session)}
          />
        ))}
      </div>
      <p className="-mx-3 mt-2 border-t px-3 pt-2 text-xs text-ink-faint">
        Showing the {offered.length} most recent sessions
      </p>
    </>
  )
}

function PastSessionOption({
  session,
  ...option
}: {
  session: SessionHistoryEntry
  isLinked: boolean
  onSelect: () => void
}) {
  // A mode that is not among the known ones is shown by its raw id.
  const mode = CONSULTATION_MODES.find(({ id }) => id === session.mode)?.name ?? session.mode
  // Empty parts drop out before the join, so a session with a time but no mode shows the time
  // alone, without a stray dot.
  const detail = [formatDateTime(session.created_at ?? '').time, mode].filter(Boolean).join(' · ')
  return <ContextPickerOption title={sessionLabel(session)} detail={detail} {...option} />
}
