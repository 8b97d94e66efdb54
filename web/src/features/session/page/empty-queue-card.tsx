/*
 * Shows a centred card with an icon, a title and a text in place of the session page, all picked
 * by one variant name.
 */
import { CircleCheckBig, Stethoscope } from 'lucide-react'

/**
 * The keys double as the type of the variant prop, so a new entry here is accepted by the card at
 * once, and a removed one fails type checking wherever it is used.
 */
const VARIANTS = {
  no_doctor_selected: {
    Icon: Stethoscope,
    title: 'Select a clinic and doctor',
    body: 'Choose a clinic and doctor from the sidebar to view their queue for today.',
  },
  no_patients: {
    Icon: CircleCheckBig,
    title: 'All patients in queue have been attended',
    body: 'There are no more patients waiting in your queue. You can start a new session anytime from the Sessions tab.',
  },
}

export function EmptyQueueCard({ variant }: { variant: keyof typeof VARIANTS }) {
  // Icon keeps its capital letter because JSX takes a lower-case name for an HTML tag.
  const { Icon, title, body } = VARIANTS[variant]
  return (
    <div className="m-auto flex max-w-md flex-col items-center rounded-xl border bg-surface px-10 py-9 text-center shadow-card">
      <span className="mb-4 grid size-14 place-items-center rounded-xl bg-background-primary-subtle text-foreground-primary-default">
        <Icon aria-hidden className="size-6" />
      </span>
      <h1 className="text-lg font-semibold text-balance">{title}</h1>
      <p className="mt-1 text-pretty text-ink-soft">{body}</p>
    </div>
  )
}
