/*
 * Shows the linked patient as one button that opens the details for editing, with the name first
 * and age, gender and UHID after it as far as they are known. It holds no state: the parent says
 * whether it is open and handles the click.
 */
import { UserRound } from 'lucide-react'
import type { SessionPatient } from '@/core/store'
import { Avatar, Badge, Hint } from '@/core/ui'
import { genderLetter } from '@/features/patient'

interface PatientChipProps {
  patient: SessionPatient
  isActive: boolean
  /**
   * Sets just `aria-disabled`, so the button keeps its focus and hint and still calls `onClick`,
   * which has to ignore the click itself.
   */
  disabled: boolean
  onClick: () => void
}

export function PatientChip({ patient, isActive, disabled, onClick }: PatientChipProps) {
  const { username, age, biologicalSex, uhid } = patient
  // An age that is missing or 0 is dropped, as is an empty gender letter, so no stray comma is
  // left.
  const meta = [age && `${age} yrs`, genderLetter(biologicalSex)].filter(Boolean).join(', ')
  return (
    <Hint side="bottom" text={!isActive && 'Edit details or unlink this patient'}>
      <button
        type="button"
        aria-disabled={disabled}
        aria-expanded={isActive}
        onClick={onClick}
        className="-ml-1 flex h-9 min-w-0 items-center gap-2 rounded-md pr-2 pl-1 transition-colors hover:bg-hover aria-disabled:cursor-not-allowed! aria-disabled:opacity-60 aria-expanded:bg-hover"
      >
        <span className="sr-only">Edit patient details</span>
        <Avatar className="size-7">
          <UserRound />
        </Avatar>
        {/* What doesn't fit beside the name wraps out of sight, so the name is cut last. */}
        <span className="flex h-6 min-w-0 flex-wrap items-center gap-x-2 overflow-hidden">
          <span className="truncate text-base leading-6 font-semibold">{username}</span>
          {meta && <span className="whitespace-nowrap text-ink-soft">{meta}</span>}
          {uhid && <Badge>UHID {uhid}</Badge>}
        </span>
      </button>
    </Hint>
  )
}
