/*
 * Decides what a note tab shows from two sources: the snapshot of the agent run under the tab's
 * stream key, and the stored document. A run that isn't idle takes precedence, until it has
 * finished and its document is verified; then the stored document takes over. With an idle run,
 * the body shows the stored document or a panel that can offer to resume. Resuming starts a run
 * under the same stream key, so the subscription made here picks it up.
 */
import { FileWarning, RotateCcw } from 'lucide-react'
import { useCallback, useEffect, useState, useSyncExternalStore } from 'react'
import { useSession } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { Button, ButtonWrapper, LogoMark, Notice, Spinner } from '@/core/ui'
import {
  cancelAgentRun,
  describeRunError,
  documentBackendVerified,
  documentSaveQueue,
  erroredRunDocumentId,
  getAgentRunSnapshot,
  isRunActive,
  loadSectionConverters,
  startAgentRun,
  streamJson,
  streamMarkdown,
  subscribeAgentRun,
  type AgentRunSnapshot,
} from '@/features/note'
import { DocumentText, Markdown, NothingWritten } from './document-text'
import type { NoteTab } from './note-tabs'
import { StatePanel } from './state-panel'

interface NoteProps {
  sessionId: string
  tab: NoteTab
}

/** A note as the agent writes it in this page, or else as it is stored. */
export function NoteBody({ sessionId, tab }: NoteProps) {
  const { streamKey, document } = tab
  // Keeps its identity while the stream key stays the same; a new function on each render would
  // make React unsubscribe and subscribe again each time.
  const subscribe = useCallback((listener: () => void) => subscribeAgentRun(streamKey, listener), [streamKey])
  const run = useSyncExternalStore(subscribe, () => getAgentRunSnapshot(streamKey))
  // The run's own id wins over the stored document's, and the result is an empty string while
  // neither has one.
  const documentId = run.state.document_id || document?.document_id || ''

  // A finished run whose document isn't verified falls through to the next line, so its text stays
  // on screen from the run's state.
  if (run.phase === 'finished' && documentBackendVerified(documentId))
    return <DocumentText sessionId={sessionId} document={document ?? storedNote(documentId)} />
  if (run.phase !== 'idle') return <RunningNote {...{ sessionId, tab, run, documentId }} />
  // Stored text is shown whatever its status, even 'failure'. A document without content gets
  // through only if its status is neither 'in-progress' nor 'failure'.
  if (document && (document.content || !['in-progress', 'failure'].includes(document.status)))
    return <DocumentText sessionId={sessionId} document={document} />
  // Reached when this page has no run for the note and there is either no document or an empty one
  // that is in progress or failed. Without a template id there is nothing to start a run from, so
  // the button is left out.
  return (
    <StatePanel
      icon={<FileWarning />}
      tone="warning"
      {...(document?.status === 'failure' ? FAILED : UNFINISHED)}
    >
      {tab.templateId && <ResumeButton sessionId={sessionId} tab={tab} />}
    </StatePanel>
  )
}

const FAILED = {
  title: 'Failed to generate note',
  description: "Something went wrong, and we weren't able to generate your notes.",
}
const UNFINISHED = {
  title: 'Your notes did not finish generating',
  description: 'Your recording and transcript are safe. Please resume note generation.',
}

/** One that the session's details don't list yet. */
const storedNote = (document_id: string) => ({
  document_id,
  document_type: 'custom',
  content: null,
  get_url: null,
})

function RunningNote(props: NoteProps & { run: AgentRunSnapshot; documentId: string }) {
  const { sessionId, tab, run } = props
  const { sections, omitted_sections } = run.state
  // Empty until the converters have loaded, so an active run shows the "is generating" panel until
  // both they and some text are there.
  const markdown = useMarkdownOf(run.state)
  const isActive = isRunActive(run)
  if (isActive && !markdown)
    return (
      <StatePanel
        icon={<LogoMark moving />}
        tone="primary"
        title={`${tab.label} is generating`}
        description="It will render here once the consultation transcript is processed."
      />
    )
  // Text that was written before an error stays visible below the notice. A finished run can also
  // land here, while its document is still unverified.
  return (
    <div className="flex flex-col gap-5" aria-busy={isActive}>
      {run.phase === 'error' && (
        <Notice
          tone="danger"
          title={describeRunError(run.error)}
          action={<ResumeButton sessionId={sessionId} tab={tab} />}
        />
      )}
      <UnsavedNotice {...props} />
      {markdown && <Markdown text={markdown} />}
      {isActive && <Spinner />}
      {run.phase === 'finished' && sections.length === 0 && <NothingWritten />}
      {run.phase === 'finished' && omitted_sections.length > 0 && (
        <p className="text-ink-soft">Skipped (no transcript signal): {omitted_sections.join(', ')}</p>
      )}
    </div>
  )
}

/**
 * Turns the run's sections into Markdown on each render. It returns an empty string while the
 * converters are loading, and also if loading them failed.
 */
function useMarkdownOf(state: AgentRunSnapshot['state']): string {
  const [converters, setConverters] = useState<Awaited<ReturnType<typeof loadSectionConverters>>>()
  // The run needs them too, and tells of it when they can't be loaded.
  useEffect(() => void loadSectionConverters().then(setConverters, () => {}), [])
  return converters?.sectionsToMarkdown(state) ?? ''
}

function ResumeButton({ sessionId, tab: { streamKey, templateId, document } }: NoteProps) {
  const resume = () => {
    // Prefers the stored document's id, then the one of the run that failed, so that the new run
    // can continue the same document. It is read before the cancellation below, and so can't
    // depend on what that leaves behind.
    const documentId = document?.document_id ?? erroredRunDocumentId(streamKey) ?? undefined
    const properties = { session_id: sessionId, template_id: templateId, document_id: documentId ?? '' }
    telemetry.log({ name: 'resume_generation_clicked', properties })
    // The old run is cancelled first because the new one takes the same stream key.
    cancelAgentRun(streamKey)
    startAgentRun({ sessionId, templateId, streamKey, documentId })
  }
  return (
    <Button onClick={resume}>
      <RotateCcw />
      Resume generation
    </Button>
  )
}

function UnsavedNotice({ sessionId, tab: { streamKey }, documentId }: NoteProps & { documentId: string }) {
  // The status is looked up by stream key, not by document id. The retry below passes the same key
  // as its statusKey, so both speak of the same entry.
  const status = useSession(sessionId, (session) => session?.ui.save_status_by_doc[streamKey])
  const [isSaving, setIsSaving] = useState(false)
  // Read anew on each render rather than subscribed to. Without any text there is nothing to save
  // again, and no notice appears.
  const markdown = streamMarkdown(streamKey)
  if (status !== 'error' || !markdown) return null
  const save = async () => {
    setIsSaving(true)
    await documentSaveQueue({
      sessionId,
      documentId,
      statusKey: streamKey,
      json: streamJson(streamKey),
      markdown,
    })
    setIsSaving(false)
  }
  const again = (
    <ButtonWrapper variant="outline" size="sm" isLoading={isSaving} onClick={() => void save()}>
      Try again
    </ButtonWrapper>
  )
  return <Notice tone="warning" title="This note could not be saved." action={again} />
}
