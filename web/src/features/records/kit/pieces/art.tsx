/*
 * Draws the small pictures for empty and failed panels, and the star that marks a smart record.
 * The panel pictures share `Cards` and differ only in their two icons and tone. They are hidden
 * from assistive technology, so the text beside them has to carry the meaning.
 */
import { FileText, Pointer, RotateCw, Search, TriangleAlert, Upload, X, type LucideIcon } from 'lucide-react'
import { cn } from '@/core/ui'

/**
 * The `glyph` colour also reaches the two bars under the icon, which are filled with the current
 * text colour.
 */
const tones = {
  primary: { ground: 'bg-primary/10', glyph: 'text-primary/60', badge: 'bg-primary text-primary-foreground' },
  danger: { ground: 'bg-danger-soft', glyph: 'text-danger', badge: 'bg-danger text-on-danger' },
}

interface CardsProps {
  glyph: LucideIcon
  badge: LucideIcon
  tone?: keyof typeof tones
}

/** Two stacked cards with a glyph, and a round badge at their corner. */
function Cards({ glyph: Glyph, badge: BadgeIcon, tone = 'primary' }: CardsProps) {
  const look = tones[tone]
  // Shared by both cards, which add their own position. The upright one comes later in the markup
  // and so covers part of the tilted, fainter one.
  const card = 'absolute h-14 w-11 rounded-sm bg-surface shadow-card'
  return (
    <span aria-hidden className={cn('relative block size-24 shrink-0 rounded-xl', look.ground)}>
      <span className={cn(card, 'top-4 left-4.5 -rotate-8 opacity-70')} />
      <span className={cn(card, 'top-5 left-7 flex flex-col items-center gap-1 pt-2.5', look.glyph)}>
        <Glyph className="mb-0.5 size-5" />
        <span className="h-0.5 w-6 rounded-full bg-current opacity-30" />
        <span className="h-0.5 w-4 rounded-full bg-current opacity-30" />
      </span>
      <span
        className={cn(
          'absolute right-2.5 bottom-2.5 grid size-7 place-items-center rounded-full',
          look.badge,
        )}
      >
        <BadgeIcon className="size-3.5" />
      </span>
    </span>
  )
}

export const NoRecordsArt = () => <Cards glyph={Upload} badge={Search} />
export const NoPatientArt = () => <Cards glyph={Upload} badge={X} />
export const EmptyStateArt = () => <Cards glyph={FileText} badge={Pointer} />
export const LoadErrorArt = () => <Cards glyph={TriangleAlert} badge={RotateCw} tone="danger" />

/** Marks a record whose readings were extracted. Without a label it is decoration. */
export function SmartBadgeIcon({ className, ...label }: { className?: string; 'aria-label'?: string }) {
  // With a label the star is exposed as an image of that name. A missing or empty label hides it
  // instead, so it is not announced as a nameless image.
  return (
    <svg
      viewBox="0 0 12 12"
      className={cn('size-3 shrink-0', className)}
      {...(label['aria-label'] ? { role: 'img', ...label } : { 'aria-hidden': true })}
    >
      <circle cx="6" cy="6" r="6" fill="#008055" />
      <path fill="#fff" d="m6 2.3 1.1 2.3 2.5.35-1.8 1.75.45 2.5L6 8 3.75 9.2l.45-2.5-1.8-1.75 2.5-.35z" />
    </svg>
  )
}
