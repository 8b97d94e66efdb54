import { UserRound } from 'lucide-react'
import { useSession, type SessionPatient } from '@/core/store'

export interface PatientPickerProps {
  sessionId: string
  disabled?: boolean
  /** Starts the recording once the patient is saved. */
  onStartRecording?: (() => void) | undefined
}

const genders: Record<string, string> = { M: 'Male', F: 'Female', O: 'Other' }

const detailsOf = ({ age, biologicalSex }: SessionPatient) =>
  [age ? `${age} y` : '', genders[biologicalSex] ?? biologicalSex].filter(Boolean).join(', ')

/** The patient of a session. */
export function PatientPicker({ sessionId }: PatientPickerProps) {
  const patient = useSession(sessionId, (session) => session?.patient_details)
  const isOver = useSession(sessionId, (session) => session?.phase === 'output')
  const details = patient && detailsOf(patient)
  return (
    <div className="flex min-w-0 items-center gap-2.5">
      <span
        aria-hidden
        className="grid size-8 shrink-0 place-items-center rounded-full bg-background-primary-subtle text-foreground-primary-default"
      >
        <UserRound className="size-4" />
      </span>
      <h1 className="flex min-w-0 items-baseline gap-2">
        <span className="truncate text-base font-semibold">
          {patient?.username ?? (isOver ? 'Consultation' : 'New consultation')}
        </span>
        {details && <span className="shrink-0 text-ink-soft">{details}</span>}
      </h1>
    </div>
  )
}
