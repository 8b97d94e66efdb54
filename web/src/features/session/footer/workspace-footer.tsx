/*
 * Turns the state of the active tab into the footer's config and carries out what its buttons ask
 * for. The mode picks the kind of footer: none, only a status, only a copy button, or the full set
 * for a note. For a full set, a NoteState decides which buttons are enabled, and a publish or an
 * end of visit in progress locks them. The dialogs for sharing, publishing and ending the visit
 * are rendered beside the bar, and printing reports its errors to the doctor here.
 */
import { PRESCRIPTION_VAULT_TYPE } from '@/core/app-constants'
import { tellDoctor } from '@/core/messages'
import { hasUnsavedChanges, useAppStore, useSession } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { ConfirmDialog, toast, WhatsAppIcon } from '@/core/ui'
import { useWhatsAppShare } from '@/features/messaging/share'
import { markdownToCopy, transcriptOnDisplay } from '@/features/note'
import { ChangedElsewhereError } from '@/features/note/documents'
import { LetterheadError, printDocument } from '@/features/note/print'
import type { FooterMode } from '@/features/recording/ui'
import { LeftOutNotice, warnOfLeftOut } from '../publish/left-out-notice'
import { ReviewPublishDialog } from '../publish/review-publish-dialog'
import { returnToNote, useReviewPublish } from '../publish/use-review-publish'
import { isStreamTab } from '../tabs/session-tab'
import type { SessionTabs } from '../tabs/use-session-tabs'
import { useNewestNote } from '../workspace/newest-note'
import { findNote, useIsNoteGenerating, useIsRecommitting, useIsTemplateNote } from '../workspace/tab-state'
import type { TabViews } from '../workspace/use-save-on-tab-change'
import { CopyAllButton } from './copy-all-button'
import { noteStateOf, unpublishedNotesOfVisit, type FooterConfig, type NoteState } from './footer-config'
import { PrintModePopover } from './print-mode-popover'
import { SessionFooter } from './session-footer'
import { useEndVisitState } from './use-end-visit-state'

interface WorkspaceFooterProps {
  sessionId: string
  mode: FooterMode
  tabs: SessionTabs
  views: TabViews
}

/** Connects the footer to the active tab, and holds the dialogs that its buttons open. */
export function WorkspaceFooter({ sessionId, mode, tabs, views }: WorkspaceFooterProps) {
  const { activeTab } = tabs
  // A stream tab has an id of its own, and its document id is empty until one is known. For the
  // other tabs both ids are the same.
  const documentId = isStreamTab(activeTab) ? (tabs.streamDocIds.get(activeTab) ?? '') : activeTab
  const note = useSession(sessionId, (session) => findNote(session, documentId))
  // Looked up by the tab, while the load status below goes by the document; the two ids differ in
  // a stream tab.
  const saveStatus = useSession(sessionId, (session) => session?.ui.save_status_by_doc[activeTab] ?? 'idle')
  const loadStatus = useSession(sessionId, (session) => session?.ui.load_status_by_doc[documentId])
  const transcript = useSession(sessionId, (session) => transcriptOnDisplay(session)?.content ?? '')
  const isGenerating = useIsNoteGenerating(sessionId, documentId)
  const isTemplateNote = useIsTemplateNote(sessionId, documentId)
  const isRecommitting = useIsRecommitting(sessionId)
  // Only a prescription can end the visit. For other notes this is undefined, and with it the
  // button and the dialog are gone.
  const endVisit = useEndVisitState(sessionId, note?.vault_document_type === PRESCRIPTION_VAULT_TYPE)
  // The names are needed only in the dialog, so the sessions are not searched without an
  // appointment to end.
  const unpublishedNotes = useAppStore((state) => endVisit && unpublishedNotesOfVisit(state, sessionId))
  const publishing = useReviewPublish(sessionId, views)
  useNewestNote(sessionId, activeTab, note && !isGenerating ? documentId : '')
  const share = useWhatsAppShare()

  // Keyed by the tab, so that "Copied" never shows under another note.
  const copyButton = (getText: () => string, disabled: boolean) => ({
    key: `copy:${activeTab}`,
    element: (
      <CopyAllButton
        getText={getText}
        disabled={disabled}
        isEdited={saveStatus === 'typing'}
        onCopied={() => warnOfLeftOut(sessionId, documentId)}
      />
    ),
  })

  // The editor's text comes first, and the stored text is used when no editor is there or it gives
  // nothing. A note just emptied gives '' from the editor and '' for the stored text, so the copy
  // button writes nothing.
  function textToCopy(): string {
    const shown = views.notes.get(activeTab)?.getMarkdown()
    // The stored text is older than unsaved edits, which may have emptied the note
    const stored = hasUnsavedChanges(sessionId, activeTab) ? '' : note?.content
    return markdownToCopy(shown || stored || '')
  }

  // The state and the status are separate arguments because a note that is being generated shows
  // the same buttons, disabled, under a status of its own.
  function buildFooterConfig(state: NoteState, status: FooterConfig['saveStatus']): FooterConfig {
    const publishStatus = publishing.getPublishStatus(documentId)
    // During a publish or the end of the visit, copying, printing and sharing are disabled
    // together.
    const isBusy = publishStatus === 'pending' || endVisit?.status === 'pending'
    const label = tabs.tabs.find(({ id }) => id === activeTab)?.label ?? 'Note'
    const notice = <LeftOutNotice sessionId={sessionId} documentId={documentId} />
    // The tooltip asks for a publish only where that would help, not for an empty or busy note.
    // The promise is resolved when the page is laid out or, if that never happens, when the print
    // has ended; the second call has no effect.
    const printButton = (
      <PrintModePopover
        notice={notice}
        disabled={!state.isPrintable || isBusy}
        disabledTooltip={state.hasContent && !isBusy ? 'Publish the note to print it' : undefined}
        onPrint={(compact) =>
          new Promise((resolve) => void print(sessionId, documentId, compact, resolve).finally(resolve))
        }
      />
    )
    // Offered for a stored document only, not for a stream. Otherwise the value is falsy, and the
    // list of buttons below leaves it out.
    const shareButton = share &&
      mode === 'document' && {
        key: 'whatsapp',
        label: 'Share',
        icon: <WhatsAppIcon className="text-success" />,
        onClick: () =>
          share.onSendWhatsApp({
            sessionId,
            documentId,
            name: note?.document_name,
            notice,
            // Closing the share dialog leads back to the note from which it was opened.
            onClose: () => returnToNote(sessionId, activeTab),
          }),
        disabled: !state.hasContent || share.limitReached || isBusy,
        tooltip: share.tooltip,
        disabledTooltip: share.limitReached ? share.tooltip : undefined,
      }
    // Publishing needs a document id as well as content, because a finished stream may have its
    // text before its document is known.
    return {
      saveStatus: status,
      lastSavedAt: note?.last_saved_at,
      buttons: [
        copyButton(textToCopy, !state.hasContent || isBusy),
        { key: `print:${activeTab}`, element: printButton },
        ...(shareButton ? [shareButton] : []),
      ],
      reviewPublish: {
        onReviewPublish: () =>
          publishing.openReviewPublish({ tabId: activeTab, documentId, noteType: label }),
        disabled: !state.hasContent || !documentId,
        isPublished: state.isPublished,
        publishedAt: state.publishedAt,
        status: publishStatus,
      },
      endVisit,
    }
  }

  // The order matters: the error modes are caught first where a new attempt is running, so that
  // they show "Generating…". An error without such an attempt falls through to null and has no
  // bar.
  function footerForMode(): FooterConfig | null {
    if (mode === 'context') return { saveStatus, buttons: [] }
    if (mode === 'transcript') return { buttons: [copyButton(() => transcript, !transcript.trim())] }
    if (
      (mode === 'transcript-error' && isRecommitting) ||
      (mode === 'doc-error' && isTemplateNote && isGenerating)
    )
      return { saveStatus: 'generating', buttons: [] }
    // Stands for a note whose text is not complete yet. Without content its copy, print, share and
    // publish buttons are all disabled.
    const unpublished = { hasContent: false, isPublished: false, publishedAt: undefined, isPrintable: false }
    if (mode === 'document' && note)
      return isGenerating
        ? buildFooterConfig(unpublished, 'generating')
        : buildFooterConfig(noteStateOf(note, saveStatus, loadStatus), saveStatus)
    if (mode !== 'stream') return null
    // A finished stream has its text on display, so it can be copied even before the session lists
    // the note.
    if (tabs.finishedStreamTabs.has(activeTab))
      return buildFooterConfig(
        { ...unpublished, hasContent: true, isPrintable: documentId !== '' },
        saveStatus,
      )
    // A failed stream must not go on saying "Generating…", unless the note is being generated once
    // more. Its buttons stay disabled either way.
    return buildFooterConfig(
      unpublished,
      tabs.failedStreamTabs.has(activeTab) && !isGenerating ? 'idle' : 'generating',
    )
  }

  // The dialogs stand beside the bar and not in it, so an open share or publish dialog stays when
  // the mode changes to one without a footer.
  const config = footerForMode()
  return (
    <>
      {config && <SessionFooter config={config} />}
      {share?.dialog}
      {publishing.review && (
        <ReviewPublishDialog
          sessionId={sessionId}
          review={publishing.review}
          onPublish={publishing.publishActiveNote}
          onClose={publishing.closeReview}
        />
      )}
      {endVisit && (
        <ConfirmDialog
          open={endVisit.isConfirmOpen}
          onOpenChange={endVisit.onConfirmOpenChange}
          onConfirm={endVisit.onConfirmEndVisit}
          variant="destructive"
          title="End this visit?"
          subject={unpublishedNotes && `Not published: ${unpublishedNotes}`}
          description={`Ending this visit will mark this appointment as closed.${endVisit.bookedFor ? ` It was booked for ${endVisit.bookedFor}.` : ''}${endVisit.movedTo && ` It is now ${endVisit.movedTo}, and would leave that queue.`}`}
          confirmText="End visit"
        />
      )}
    </>
  )
}

/**
 * Errors of the print are caught here and told to the doctor, so the caller only has to wait for
 * the end. The compact choice is logged before the attempt, and thus also for prints that fail.
 */
async function print(
  sessionId: string,
  documentId: string,
  compact: boolean,
  onLaidOut: () => void,
): Promise<void> {
  telemetry.log({
    name: 'print_mode_selected',
    properties: { session_id: sessionId, document_id: documentId, compact },
  })
  try {
    await printDocument({
      sessionId,
      documentId,
      compact,
      // The inner call reaches the parameter of `print`, as a method does not bind its own name.
      // It comes before the warning, so the print button is released first.
      onLaidOut({ lacksImage }) {
        onLaidOut()
        if (lacksImage) toast.warning('A letterhead image could not be loaded, and is missing in print.')
      },
    })
  } catch (error) {
    // The doctor gets a message that fits the cause: the letterhead, a change made elsewhere with
    // its own text, or else the printer. The error itself goes to the console.
    console.error('printDocument error:', error)
    const message =
      error instanceof LetterheadError
        ? 'Could not load your letterhead. Please try again.'
        : error instanceof ChangedElsewhereError
          ? error.message
          : 'Could not print the note. Check that a printer is set up on this computer, and try again.'
    tellDoctor({ sessionId, text: message })
  }
}
