/*
 * Shows a reference as a small icon button whose tooltip holds a citation card. The card works in
 * two stages: the reference alone gives the icon, the kind and a label, and the detail, once it is
 * there, brings the title and a body laid out by kind. Until then skeleton lines stand in for the
 * body.
 */
import { FileCheck, FileText, FlaskConical, Globe, NotebookText, Stethoscope } from 'lucide-react'
import { Skeleton, TooltipContent, TooltipRoot, TooltipTrigger } from '@/core/ui'
import type { AskAiReference, AskAiReferenceDetail } from './types'

interface CitationProps {
  reference: AskAiReference
  /** Missing while it loads. */
  detail?: AskAiReferenceDetail
}

/**
 * With satisfies, a new icon name that has no entry here fails to compile, while the entries keep
 * their exact component types.
 */
const REFERENCE_ICONS = {
  lab: FlaskConical,
  record: FileCheck,
  pdf: FileText,
  web: Globe,
  session: Stethoscope,
  note: NotebookText,
} satisfies Record<AskAiReference['icon'], unknown>

const REFERENCE_KIND_LABELS: Record<AskAiReference['kind'], string> = {
  record: 'Medical record',
  document: 'Attached by you',
  website: 'Website',
  session: 'Earlier Scribe session',
  note: 'Earlier note',
}

/**
 * Sets no display of its own: the chip adds inline-grid to sit within a line of text, and the card
 * adds grid. Without one of them the icon would not be centred.
 */
const tile = 'shrink-0 place-items-center bg-background-primary-subtle text-foreground-primary-default'
const caption = 'text-[10px] font-semibold tracking-wide text-ink-faint'

/**
 * The icon has no visible text, so the label is the button's accessible name. The click handler is
 * optional; without it the button serves only to open the tooltip.
 */
export function AskAiReferenceChip({ reference, detail, onClick }: CitationProps & { onClick?: () => void }) {
  const Icon = REFERENCE_ICONS[reference.icon]
  return (
    <TooltipRoot>
      <TooltipTrigger>
        <button
          type="button"
          aria-label={reference.label}
          className={`mx-0.5 inline-grid size-4.5 rounded-sm align-text-bottom ${tile}`}
          onClick={onClick}
        >
          <Icon aria-hidden className="size-3" />
        </button>
      </TooltipTrigger>
      <TooltipContent
        side="bottom"
        align="start"
        sideOffset={8}
        arrowClassName="invisible"
        className="w-70 rounded-lg border bg-raised p-3 text-ink shadow-overlay"
      >
        <AskAiCitationCard reference={reference} detail={detail} />
      </TooltipContent>
    </TooltipRoot>
  )
}

/**
 * The heading shows the reference's label at first and changes to the detail's title when that
 * arrives, so the card is readable while loading.
 */
export function AskAiCitationCard({ reference, detail }: CitationProps) {
  const Icon = REFERENCE_ICONS[reference.icon]
  return (
    <div className="flex flex-col gap-2">
      <div className="flex items-center gap-2">
        <span className={`grid size-7.5 rounded-md ${tile}`}>
          <Icon aria-hidden className="size-4" />
        </span>
        <div className="min-w-0">
          <p className={`uppercase ${caption}`}>{REFERENCE_KIND_LABELS[reference.kind]}</p>
          <p className="font-semibold">{detail?.title ?? reference.label}</p>
        </div>
      </div>
      {detail ? (
        <CitationDetail kind={reference.kind} detail={detail} />
      ) : (
        <div aria-hidden className="flex flex-col gap-1.5">
          <Skeleton className="h-2.5 w-[92%]" />
          <Skeleton className="h-2.5 w-[70%]" />
        </div>
      )}
    </div>
  )
}

/**
 * Picks the layout from the kind, which comes from the reference and not from the detail. Each
 * kind reads only some of the fields, so a field that is filled for another kind is not shown.
 */
function CitationDetail({ kind, detail }: { kind: AskAiReference['kind']; detail: AskAiReferenceDetail }) {
  const { value, meta, note, page, excerpt, snippet } = detail
  // The value line is left out when empty. A meta of "Today" with the note "High" reads "Today.
  // High", and without a note it reads "Today.".
  if (kind === 'record')
    return (
      <>
        {value && <p className="text-lg font-semibold tabular-nums">{value}</p>}
        <p className="text-ink-soft">{note ? `${meta}. ${note}` : `${meta}.`}</p>
      </>
    )
  if (kind === 'document')
    return (
      <>
        <div className="rounded-md bg-sunken p-2">
          <p className={caption}>Page {page}</p>
          <p>{excerpt}</p>
        </div>
        <p className="text-ink-soft">{meta}</p>
      </>
    )
  // Websites, earlier sessions and earlier notes all end up here, so a newly added kind would too
  // unless it gets its own branch.
  return <p className="text-ink-soft">{`${meta} · “${snippet}”`}</p>
}
