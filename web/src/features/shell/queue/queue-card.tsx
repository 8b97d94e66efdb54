/*
 * Renders one appointment of the queue, with its patient, its time, a status or start buttons, and
 * a menu. The card keeps no recording state: its parent passes in what to show, and clicks go out
 * through the actions object. One helper builds the start handlers for both the buttons and the
 * menu, so they differ only in their options. A start that is under way takes precedence over the
 * card's state in what is displayed.
 */
import { Mic, Video } from 'lucide-react'
import { memo, type ReactNode } from 'react'
import { useAtRest } from '@/core/input'
import { useHost } from '@/core/platform'
import { Button, cn, DropdownMenuItem, formatDateTime, Hint } from '@/core/ui'
import { patientInitials } from '@/features/patient'
import { hasVisitEnded, type PatientSummary, type QueueAppointment } from '@/features/queue'
import { ListRow, RowMenu, RowTitle } from '../controls/list-parts'
import { sessionStatusDisplay, StatusIcon } from '../controls/session-status'
import { patientNameOf } from './queue-handoff'
import type { QueueActions, StartKind, StartOptions } from './use-queue-actions'

interface QueueCardProps {
  appointment: QueueAppointment
  patientInfo: PatientSummary | undefined
  isPatientInfoPending: boolean
  cardState: 'idle' | 'busy' | 'completed'
  /**
   * Read only while cardState is 'busy', for the icon and for the text that replaces the time.
   */
  recordingPhaseStatus: string
  isSelected: boolean
  startingKind: StartKind | null
  /**
   * This flag blocks starting a session, the next one blocks opening the card. They are separate
   * because a completed card can still be opened while another patient is being recorded.
   */
  isActionDisabled: boolean
  isCardDisabled: boolean
  actions: QueueActions
}

const DESKTOP_ONLY = 'Teleconsultation is available on the nalvo.scribe desktop app'

/**
 * The memo spares a render only if the parent passes the same appointment, patientInfo and actions
 * objects again. A fresh object in any of them would defeat it.
 */
export const QueueCard = memo(function QueueCard(props: QueueCardProps) {
  const { appointment, patientInfo, isPatientInfoPending, cardState, startingKind, actions } = props
  const isDesktop = useHost() === 'desktop'
  const item = { ...appointment, patientInfo }
  const name = patientNameOf(patientInfo)
  // The placeholder is kept apart from the name, so that the avatar doesn't get initials made from
  // "Loading..." or "Unknown patient".
  const title = name || (isPatientInfoPending ? 'Loading...' : 'Unknown patient')
  // A tele appointment whose link is null offers just the ordinary recording.
  const isTele = appointment.mode === 'tele' && appointment.tele_link !== null
  // An ended visit goes further than a completed card: the completed one keeps its menu, from
  // which another session can be started, while the ended one has none.
  const isOver = hasVisitEnded(appointment)
  // Starting before the patient has loaded would create a session without one.
  const cannotStart = props.isActionDisabled || isPatientInfoPending
  // Returns a handler rather than starting at once, so that each button and menu item can bind its
  // own options.
  const start = (options: StartOptions) => () => void actions.startQueueRecording(item, options)

  const startButton = (label: string, icon: ReactNode, viaTele: boolean) => {
    // Outside the desktop app the tele button stays visible but disabled, so that its hint can say
    // where the feature is available.
    const isUnavailable = viaTele && !isDesktop
    return (
      <Hint text={isUnavailable ? DESKTOP_ONLY : props.isActionDisabled ? 'Recording in progress' : label}>
        <span className="flex">
          <Button
            variant="quiet"
            size="icon-sm"
            aria-label={label}
            disabled={cannotStart || isUnavailable}
            onClick={start({ viaTele })}
            className="text-foreground-primary-default not-disabled:hover:bg-primary not-disabled:hover:text-primary-foreground"
          >
            {icon}
          </Button>
        </span>
      </Hint>
    )
  }
  // The order of the cases matters. A completed card whose menu has just started another session
  // must show "Starting session…", not "Session ended", although cardState may still be
  // 'completed'.
  const state = startingKind ? (
    <StatusIcon
      status="analysing"
      label={startingKind === 'tele' ? 'Starting teleconsultation…' : 'Starting session…'}
    />
  ) : cardState === 'busy' ? (
    <StatusIcon status={props.recordingPhaseStatus} />
  ) : cardState === 'completed' ? (
    <StatusIcon status="success" label={isOver ? 'Visit ended' : 'Session ended'} />
  ) : (
    <>
      {isTele && startButton('Start teleconsultation', <Video />, true)}
      {startButton('Start recording', <Mic />, false)}
    </>
  )
  // The start items force a new session, which lets them serve a completed card that no longer has
  // start buttons. "End visit" doesn't depend on the flags that disable the others.
  const menu = (
    <RowMenu label={`More for ${title}`}>
      <DropdownMenuItem disabled={cannotStart} onSelect={start({ forceNew: true })}>
        Start new session
      </DropdownMenuItem>
      {isTele && (
        <Hint side="right" text={!isDesktop && DESKTOP_ONLY}>
          <div>
            <DropdownMenuItem
              disabled={cannotStart || !isDesktop}
              onSelect={start({ forceNew: true, viaTele: true })}
            >
              Start new tele session
            </DropdownMenuItem>
          </div>
        </Hint>
      )}
      <DropdownMenuItem variant="destructive" onSelect={() => void actions.endVisit(appointment.id)}>
        End visit
      </DropdownMenuItem>
    </RowMenu>
  )

  // While a recording is busy, its phase stands where the time would be. During a start the time
  // stays, since the icon already tells of it. The date is in milliseconds and is divided by 1000
  // to pass seconds.
  const timeSlot =
    cardState === 'busy' && !startingKind
      ? sessionStatusDisplay({ processingStatus: props.recordingPhaseStatus }).label
      : formatDateTime(appointment.full_date.getTime() / 1000).time
  // Missing parts are left out together with their comma, so an age without a gender gives just
  // the age.
  const ageAndGender = [patientInfo?.age, patientInfo?.gender].filter(Boolean).join(', ')
  const uhid = patientInfo?.uhid
  // Also until the patient has loaded: a card that grew or shrank then would move the next one from under the pointer
  const hasThirdLine = useAtRest(!!uhid || isPatientInfoPending)
  // Without a third line, the time joins age and gender on the second. While the patient loads, a
  // non-breaking space keeps that second line from collapsing, and a click on the card does
  // nothing. An ended visit gets an empty box in place of its menu.
  return (
    <li>
      <ListRow
        avatar={patientInitials(name)}
        isSelected={props.isSelected}
        isDisabled={props.isCardDisabled}
        onClick={() => isPatientInfoPending || actions.onCardClick(item, cardState === 'completed')}
        trailing={
          <>
            {state}
            {isOver ? <span className="w-6" /> : menu}
          </>
        }
      >
        <RowTitle text={title} />
        <span className="block truncate">
          {[ageAndGender, !hasThirdLine && timeSlot].filter(Boolean).join(' · ') ||
            (isPatientInfoPending && '\u00a0')}
        </span>
        {hasThirdLine && (
          // This line passes below the buttons, so the second button takes no room from it
          <span
            className={cn(
              'mt-0.5 flex items-center gap-1.5 whitespace-nowrap',
              isTele && cardState === 'idle' && !startingKind && '-mr-7',
            )}
          >
            {uhid && (
              <Hint text={uhid}>
                <span className="truncate rounded-xs bg-ink/8 px-1 text-[11px]">{uhid}</span>
              </Hint>
            )}
            {timeSlot}
          </span>
        )}
      </ListRow>
    </li>
  )
})
