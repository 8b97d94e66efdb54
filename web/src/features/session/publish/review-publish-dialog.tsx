/*
 * Takes a note from its printed preview through publishing to a success or an error, from which
 * the doctor may try again. The page that was previewed is the one handed to `onPublish`. Closing
 * the dialog does not stop a publish, so its outcome needs another place to appear: an entry in
 * `openReviews` says that this dialog is on screen, and its value is the failure to report if the
 * dialog goes away by itself. The entry is therefore set, replaced and removed in step with
 * mounting, publishing and closing.
 */
import { CircleAlert, CircleCheck, Send } from 'lucide-react'
import { useCallback, useEffect, useState, type ReactNode } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { useAppStore } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { Button, Dialog, DialogContent, Notice, Spinner, useTimeout } from '@/core/ui'
import { previewDocument, type PrintedNote } from '@/features/note/print'
import {
  DEFAULT_PUBLISH_DOCUMENT_TYPE,
  PUBLISH_DOCUMENT_TYPES,
  type PublishFailure,
  type PublishResult,
} from '@/features/note/publish'
import { patientOfSession } from '@/features/patient'
import { DocumentPreview } from './document-preview'
import { DocumentTypePicker } from './document-type-picker'
import { LeftOutNotice } from './left-out-notice'
import { openReviews, PUBLISH_FAILURE_TEXTS, showPublishFailure } from './publish-outcome'
import type { Review } from './use-review-publish'

const CLOSES_AFTER_MS = 1000

interface ReviewPublishDialogProps {
  sessionId: string
  review: Review
  onPublish: (review: Review, printed: PrintedNote | null, documentType: string) => Promise<PublishResult>
  onClose: () => void
}

/** Shows the note as it will print, and publishes it. It is remounted for each review. */
export function ReviewPublishDialog({ sessionId, review, onPublish, onClose }: ReviewPublishDialogProps) {
  const { documentId, noteHtml, noteType, publishDocumentType } = review
  // The shallow comparison avoids a render when the selector returns a new object with equal
  // fields.
  const patient = useAppStore(useShallow(() => patientOfSession(sessionId)))
  const [step, setStep] = useState<'review' | 'publishing' | 'success' | 'error'>('review')
  // The initial value is not shown: `publish` sets the reason before it enters the error step.
  const [reason, setReason] = useState<PublishFailure>('network_error')
  const [printed, setPrinted] = useState<PrintedNote | null>(null)
  const [chosenType, setChosenType] = useState<string>(DEFAULT_PUBLISH_DOCUMENT_TYPE)
  // A type that comes with the review wins, and the picker is then not offered.
  const documentType = publishDocumentType ?? chosenType

  const [isUnreadable, setIsUnreadable] = useState(false)
  // Handles its own rejection, so callers may ignore the promise. It changes only with the note or
  // the session, which keeps the effect below from loading the preview on each render.
  const preview = useCallback(
    () =>
      previewDocument(sessionId, documentId, { noteHtml }).then(setPrinted, (error: unknown) => {
        console.error('previewDocument error:', error)
        setIsUnreadable(true)
      }),
    [sessionId, documentId, noteHtml],
  )
  useEffect(() => void preview(), [preview])
  const retryPreview = () => {
    setIsUnreadable(false)
    // Disables "Publish" until the new page has arrived, so the page with the missing image is not
    // sent in the meantime.
    setPrinted(null)
    void preview()
  }

  useTimeout(step === 'success', CLOSES_AFTER_MS, onClose)

  const close = () => {
    // The doctor closes it knowingly, so a failure already shown here must not be reported again
    // on unmount.
    openReviews.set(documentId, null)
    onClose()
  }

  // Three states are kept apart: no entry means that the dialog is gone, null that it is open with
  // nothing to report, and a function that it shows a failure.
  useEffect(() => {
    openReviews.set(documentId, null)
    return () => {
      // Read before the entry is deleted, and called afterwards. It is a function only if a
      // failure was on screen and something other than `close` removed the dialog.
      const reportFailure = openReviews.get(documentId)
      openReviews.delete(documentId)
      reportFailure?.()
    }
  }, [documentId])

  async function publish(): Promise<void> {
    setStep('publishing')
    // Clears the report of an earlier attempt; if the dialog vanished during this one, the old
    // failure would be announced while the outcome is still open.
    openReviews.set(documentId, null)
    // A rejection is treated as a network error, so the dialog cannot remain in the publishing
    // step.
    const result = await onPublish(review, printed, documentType).catch((error: unknown): PublishResult => {
      console.error('publishDoc error:', error)
      return { ok: false, reason: 'network_error' }
    })
    if (!result.ok) {
      const report = () => showPublishFailure(sessionId, documentId, noteType, result.reason)
      // The dialog was removed while the publish ran. If the doctor closes it during an upload
      // that then fails, the entry is already deleted and the failure goes straight to a message.
      // If it is still open, the report is stored for the unmount and the reason shown here.
      if (!openReviews.has(documentId)) return report()
      openReviews.set(documentId, report)
      setReason(result.reason)
    }
    setStep(result.ok ? 'success' : 'error')
  }

  const chooseType = (document_type: string) => {
    telemetry.log({
      name: 'publish_document_type_selected',
      properties: { session_id: sessionId, document_type },
    })
    setChosenType(document_type)
  }

  // Missing parts leave no stray comma: age 34 without a sex gives "34", and with neither the text
  // is empty. Without a name as well, the "No patient chosen" text appears.
  const ageAndSex = [patient?.age, patient?.biologicalSex].filter(Boolean).join(', ')
  const subject = `${noteType} for ${patient?.username || 'patient'}`
  const back = (
    <Button variant="outline" onClick={close}>
      Back to session
    </Button>
  )
  return (
    <Dialog open onOpenChange={close}>
      <DialogContent
        title="Review document"
        description={<span className="sr-only">Review and publish your document</span>}
        size="xl"
        className="flex h-dvh flex-auto flex-col overflow-hidden p-0"
      >
        <dl className="grid grid-cols-3 gap-4 border-b px-5 pb-2">
          <Fact label="Patient">
            {[patient?.username, ageAndSex].filter(Boolean).join(' ') || (
              <span className="text-danger">No patient chosen</span>
            )}
          </Fact>
          <Fact label="Note type">{noteType}</Fact>
          <Fact label="Document type">
            {step === 'review' && !publishDocumentType ? (
              <DocumentTypePicker value={chosenType} onChange={chooseType} />
            ) : (
              PUBLISH_DOCUMENT_TYPES.find(({ id }) => id === documentType)?.name
            )}
          </Fact>
        </dl>
        {step === 'review' && isUnreadable && (
          <PublishStatePanel
            icon={<CircleAlert className="size-10 text-danger" />}
            title="Couldn't load your letterhead"
            subtitle="Check your internet connection and try again."
          >
            <Button onClick={retryPreview}>Try again</Button>
            {back}
          </PublishStatePanel>
        )}
        {step === 'review' && printed?.lacksImage && (
          <Notice
            tone="warning"
            title="A letterhead image could not be loaded, and is missing in this document."
            className="m-3"
            action={
              <Button variant="outline" size="sm" onClick={retryPreview}>
                Try again
              </Button>
            }
          />
        )}
        {step === 'review' && <LeftOutNotice sessionId={sessionId} documentId={documentId} className="m-3" />}
        {step === 'review' && !isUnreadable && (
          <DocumentPreview
            previewHtml={printed?.previewHtml ?? ''}
            actions={
              <Button disabled={!printed} onClick={() => void publish()}>
                <Send />
                Publish
              </Button>
            }
          />
        )}
        {step === 'publishing' && (
          <PublishStatePanel
            icon={<Spinner className="size-10 text-primary" />}
            title="Publishing to Nalvo EMR..."
            subtitle={`Syncing ${subject}`}
          />
        )}
        {step === 'success' && (
          <PublishStatePanel
            icon={<CircleCheck className="size-10 text-success" />}
            title="Published successfully"
            subtitle={`${subject} have been synced to Nalvo EMR.`}
          >
            {back}
          </PublishStatePanel>
        )}
        {step === 'error' && (
          <PublishStatePanel
            icon={<CircleAlert className="size-10 text-danger" />}
            title="Couldn't publish"
            subtitle={PUBLISH_FAILURE_TEXTS[reason]}
          >
            {/* It would send the version that was reviewed */}
            {reason !== 'changed' && <Button onClick={() => void publish()}>Try again</Button>}
            {back}
          </PublishStatePanel>
        )}
      </DialogContent>
    </Dialog>
  )
}

/**
 * A labelled value for the header. Empty content shows as a dash, for instance when the document
 * type's id is not among the known types.
 */
function Fact({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="min-w-0">
      <dt className="text-xs text-ink-faint">{label}</dt>
      {/* Otherwise the age would stand before a name in Urdu or Arabic */}
      <dd className="-m-1 truncate p-1 text-left leading-7 font-medium [unicode-bidi:plaintext]">
        {children || '—'}
      </dd>
    </div>
  )
}

/**
 * The shared layout for the unreadable, publishing, success and error states. Its status role lets
 * screen readers announce the text, and the button row keeps its height without children, so the
 * text does not shift when buttons appear.
 */
function PublishStatePanel(props: {
  icon: ReactNode
  title: string
  subtitle: string
  children?: ReactNode
}) {
  return (
    <div role="status" className="m-auto flex max-w-md flex-col items-center p-6 text-center">
      {props.icon}
      <h3 className="mt-4 text-lg font-semibold">{props.title}</h3>
      <p className="mt-1 text-pretty text-ink-soft">{props.subtitle}</p>
      <div className="mt-5 flex h-9 gap-2">{props.children}</div>
    </div>
  )
}
