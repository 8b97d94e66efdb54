/*
 * Draws the footer from a config: the given buttons on the left, and on the right the save status,
 * the publish button and the end of the visit. Which parts appear follows from the config alone,
 * and presses go back through its callbacks. Publishing and ending the visit are linked: the
 * button to end the visit appears once the note has been published, and is locked while there are
 * changes since then. The button looks are exported so that other footer buttons match.
 */
import { CheckCheck, DoorOpen, Send } from 'lucide-react'
import { Fragment } from 'react'
import { Badge, Button, ButtonWrapper, cn, formatDateTime } from '@/core/ui'
import { WithTooltip } from '../with-tooltip'
import type { FooterButtonSpec, FooterConfig } from './footer-config'

/** The bar under the active tab. It holds no session state. */
export function SessionFooter({ config }: { config: FooterConfig }) {
  const { buttons, saveStatus = 'idle', lastSavedAt, reviewPublish, endVisit } = config
  // Without buttons, a status, a save time or a publish state there is nothing to show. An
  // endVisit alone does not bring up the bar.
  if (buttons.length === 0 && saveStatus === 'idle' && !lastSavedAt && !reviewPublish) return null
  // An edit after the publish clears isPublished but leaves publishedAt. The end button thus stays
  // in view, though locked, instead of vanishing while the doctor types.
  const wasPublished = reviewPublish?.isPublished || reviewPublish?.publishedAt !== undefined
  return (
    <footer className="@container flex h-13 shrink-0 items-center gap-2 border-t px-4">
      {buttons.map(({ key, element, ...button }) => (
        <Fragment key={key}>{element ?? <FooterButton {...button} />}</Fragment>
      ))}
      <div className="ml-auto flex items-center gap-3">
        <span role="status" className="text-xs whitespace-nowrap">
          <SaveStatusLabel {...config} />
        </span>
        {reviewPublish && !reviewPublish.isPublished && (
          <ReviewPublishButton {...reviewPublish} isGenerating={saveStatus === 'generating'} />
        )}
        {endVisit && !endVisit.isVisitEnded && wasPublished && (
          <EndVisitButton {...endVisit} isLocked={!reviewPublish?.isPublished} />
        )}
        {endVisit?.isVisitEnded && <VisitEndedBadge />}
      </div>
    </footer>
  )
}

export const footerButtonLook = 'h-8 px-3'
/** In a narrow workspace the buttons show only their icons. */
export const footerLabelLook = '@max-xl:sr-only'

/**
 * The tooltip of a disabled button can tell why it is disabled, so it has a text of its own.
 */
export function FooterButton({
  label,
  icon,
  onClick,
  disabled,
  tooltip,
  disabledTooltip,
}: Omit<FooterButtonSpec, 'key'>) {
  return (
    <WithTooltip text={disabled ? disabledTooltip : tooltip}>
      <Button variant="outline" className={footerButtonLook} disabled={disabled} onClick={onClick}>
        {icon}
        <span className={footerLabelLook}>{label}</span>
      </Button>
    </WithTooltip>
  )
}

/** "6:05 PM, 21 Dec 26" */
function formatSavedTime(seconds: number): string {
  const { date, time } = formatDateTime(seconds)
  return `${time}, ${date}`
}

/**
 * The first state that applies wins: generating, typing, a failure, then saved or published. While
 * the doctor types nothing is shown, not even an earlier failure.
 */
function SaveStatusLabel({ saveStatus, lastSavedAt, reviewPublish, endVisit }: FooterConfig) {
  if (saveStatus === 'generating')
    return (
      <span className="flex items-center gap-1.5 text-ink-soft">
        <span className="size-2 animate-pulse rounded-full bg-info" />
        Generating…
      </span>
    )
  if (saveStatus === 'typing') return null
  const { isPublished, publishedAt } = reviewPublish ?? {}
  // A failed save comes first, so it hides a failed publish. "Failed to publish" is dropped as
  // soon as the note is known to be published.
  const failure =
    (saveStatus === 'error' && 'Failed to save') ||
    (endVisit?.status === 'failed' && 'Failed to end visit') ||
    // Only the answer may have been lost, as the session's next load shows
    (!isPublished && reviewPublish?.status === 'failed' && 'Failed to publish')
  if (failure) return <span className="font-medium text-danger">{failure}</span>

  // An idle note with neither a save time nor a publish shows no label, whereas "synced" is enough
  // for "Saved" without a time.
  if (!isPublished && saveStatus !== 'synced' && !lastSavedAt) return null
  // A published note with both times gets two lines, the save above the publish. Times that are
  // missing are filtered out, and with no line left the label is not a tab stop.
  const lines = [
    lastSavedAt && `Saved · ${formatSavedTime(lastSavedAt)}`,
    isPublished && publishedAt && `Published · ${formatSavedTime(publishedAt)}`,
  ].filter(Boolean)
  return (
    <WithTooltip text={lines.join('\n')}>
      <span
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the keyboard's way to the tooltip
        tabIndex={lines.length > 0 ? 0 : undefined}
        data-focus-fallback
        className="rounded-xs font-medium text-ink-faint hover:text-ink focus-visible:text-ink"
      >
        {isPublished ? 'Published' : 'Saved'}
      </span>
    </WithTooltip>
  )
}

/**
 * A publishedAt means that the note was edited after a publish, so the tooltip gives that time;
 * without it the tooltip speaks of a first publish.
 */
function ReviewPublishButton(props: NonNullable<FooterConfig['reviewPublish']> & { isGenerating: boolean }) {
  const { onReviewPublish, disabled, publishedAt, status, isGenerating } = props
  const tooltip = publishedAt ? (
    <>
      Unpublished changes. Press to publish.
      <span className="mt-0.5 flex items-center gap-1 opacity-75">
        <CheckCheck aria-hidden className="size-3.5" />
        Last published · {formatSavedTime(publishedAt)}
      </span>
    </>
  ) : (
    'Unpublished changes. Publish to push to EMR.'
  )
  // The width of the footer decides between the long and the short label, while the aria-label
  // stays the same for both. The dot marks unpublished changes and is left out during generation,
  // when the text is not final.
  return (
    <WithTooltip text={!isGenerating && tooltip}>
      <ButtonWrapper
        aria-label="Review & publish"
        className={footerButtonLook}
        disabled={disabled || isGenerating}
        isLoading={status === 'pending'}
        onClick={onReviewPublish}
      >
        <Send />
        <span className="@max-xl:hidden">Review &amp; publish</span>
        <span className="@xl:hidden">Publish</span>
        {!isGenerating && (
          <span className="absolute -top-1 -right-1 size-2.5 rounded-full border border-warning bg-warning-line ring-2 ring-surface" />
        )}
      </ButtonWrapper>
    </WithTooltip>
  )
}

/**
 * Locked as long as the note has changes that are not published, so that a visit is not ended with
 * an outdated note in the record.
 */
function EndVisitButton({
  onEndVisit,
  status,
  isLocked,
}: NonNullable<FooterConfig['endVisit']> & { isLocked: boolean }) {
  return (
    <WithTooltip text={isLocked && 'Publish changes to end the visit'}>
      <ButtonWrapper
        variant="outline"
        className={cn(footerButtonLook, 'border-danger-line text-danger')}
        disabled={isLocked}
        isLoading={status === 'pending'}
        onClick={onEndVisit}
      >
        <DoorOpen />
        End visit
      </ButtonWrapper>
    </WithTooltip>
  )
}

function VisitEndedBadge() {
  return (
    <Badge tone="success" className="h-7 px-2">
      <DoorOpen aria-hidden />
      Visit ended
    </Badge>
  )
}
