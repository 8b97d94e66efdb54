/*
 * Draws one row of the session list, either for a past session or for the one on the new-session
 * page. Each row merges two sources: what the store holds for the session and, for a past one, the
 * item the server listed. Selectors reduce the session to small values, so a row follows its own
 * session's progress without the list being fetched again. Clicks and delete requests on past rows
 * go up to the parent, while the current row opens its page itself.
 */
import { Trash2, UserRound } from 'lucide-react'
import { memo } from 'react'
import { sessionRoute } from '@/core/app-constants'
import { mayRecordElsewhere, useSession } from '@/core/store'
import { dayLabel, DropdownMenuItem } from '@/core/ui'
import { patientInitials, usePatientByOid } from '@/features/patient'
import { ListRow, RowMenu, RowTitle } from '../controls/list-parts'
import { sessionStatusDisplay, StatusIcon, statusOf } from '../controls/session-status'
import { useOpenPage } from '../sidebar/open-page'
import { linkedPatientOf, type PastSessionItem } from './transaction-history'

export interface SessionToDelete {
  session: PastSessionItem
  title: string
}

interface PastSessionRowProps {
  session: PastSessionItem
  isSelected: boolean
  /** False during a fast scroll, so that passing rows don't each query the directory. */
  mayLoadPatient: boolean
  onClick: (txnId: string) => void
  onDeleteClick: (asked: SessionToDelete) => void
}

/**
 * Memo compares props by identity, so the parent has to pass stable callbacks and reuse the item
 * objects. Otherwise each render of the list renders each row again.
 */
export const PastSessionRow = memo(function PastSessionRow(props: PastSessionRowProps) {
  const { txn_id, day, time, processing_status } = props.session
  // Undefined means that the store has no say: the session is absent, still idle, or may be
  // recording elsewhere. The status from the list then applies.
  const ownStatus = useSession(txn_id, (session) =>
    !session || session.phase === 'idle' || mayRecordElsewhere(session) ? undefined : statusOf(session),
  )
  const linked = useSession(txn_id, (session) => linkedPatientOf(props.session, session))
  // The directory's entry wins over the linked patient, who still supplies a name while the
  // directory has none to give.
  const patient = usePatientByOid(linked?.oid, props.mayLoadPatient) ?? linked
  const status = ownStatus ?? processing_status
  const name = patient?.username
  const title = name || `Session at ${time}`
  const when = [dayLabel(day) ?? day, time].join(', ')
  const ageAndSex = [patient?.age, patient?.biologicalSex].filter(Boolean).join(', ')
  // A session that the store doesn't hold counts as having notes here, since only loaded output
  // with an empty document list proves otherwise. A successful but empty session therefore invites
  // adding a patient and doesn't announce notes.
  const isWithoutNotes = useSession(
    txn_id,
    (session) => session?.phase === 'output' && session.documents.length === 0,
  )
  const withoutName = status === 'success' && !isWithoutNotes ? 'Notes Ready' : '+ Add patient'
  return (
    <ListRow
      avatar={name ? patientInitials(name) : <UserRound />}
      isSelected={props.isSelected}
      onClick={() => props.onClick(txn_id)}
      trailing={
        <>
          <StatusIcon status={status} />
          <RowMenu label={`More for ${title}`}>
            <DropdownMenuItem
              variant="destructive"
              onSelect={() =>
                props.onDeleteClick({ session: props.session, title: `${name || 'Session'}, ${when}` })
              }
            >
              <Trash2 />
              Delete session
            </DropdownMenuItem>
          </RowMenu>
        </>
      }
    >
      <RowTitle text={title} />
      <span className="block truncate">
        {name ? [ageAndSex, time].filter(Boolean).join(' · ') : withoutName}
      </span>
    </ListRow>
  )
})

/** The session of the new-session page. */
export function CurrentSessionRow({ sessionId, isSelected }: { sessionId: string; isSelected: boolean }) {
  const openPage = useOpenPage()
  // A session not yet in the store is treated as idle, which keeps the row leading to the
  // new-session page.
  const phase = useSession(sessionId, (session) => session?.phase ?? 'idle')
  const linked = useSession(sessionId, (session) => session?.patient_details)
  const name = (usePatientByOid(linked?.oid) ?? linked)?.username
  const isCreated = useSession(sessionId, (session) => Boolean(session?.created_at))
  const processingStatus = useSession(sessionId, (session) => (session ? statusOf(session) : 'initialized'))
  // Both conditions matter: a session in another phase but without a creation time still opens the
  // new-session page. One that was created and is past recording opens under its own route.
  const isFinished = isCreated && !['idle', 'recording', 'paused'].includes(phase)
  return (
    <ListRow
      avatar={name ? patientInitials(name) : <UserRound />}
      isSelected={isSelected}
      onClick={() => openPage(isFinished ? sessionRoute(sessionId) : '/new-session')}
      trailing={
        <span className="mr-6">
          <StatusIcon status={processingStatus} />
        </span>
      }
    >
      <RowTitle text={name || 'New Session'} />
      <span className="block truncate">{sessionStatusDisplay({ processingStatus }).label}</span>
    </ListRow>
  )
}
