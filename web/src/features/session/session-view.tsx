/*
 * Decides between a loading placeholder, the state panel and the tabs with results. Results count
 * only in the output phase, and only if there is a transcript or at least one note with a
 * document. The chosen tab lives in the session's UI state in the store, so it survives a remount
 * of this view.
 */
import { useAppStore, useSession, type SessionDocument } from '@/core/store'
import { Skeleton, Tabs, TabsContent, TabsList, TabsTrigger } from '@/core/ui'
import { DocumentText } from './document-text'
import { NoteBody } from './note-body'
import { useNoteTabs } from './note-tabs'
import { SessionState } from './session-state'

/**
 * One shared array, because a new `[]` inside the selector would look like a changed value at each
 * read and cause needless renders.
 */
const NONE: SessionDocument[] = []
const TRANSCRIPT = 'transcript'

/** A session's results: its transcript, and each document in a tab of its own. */
export function SessionView({ sessionId }: { sessionId: string }) {
  const phase = useSession(sessionId, (session) => session?.phase)
  const isLoading = useSession(sessionId, (session) => session?.ui.loading)
  const notes = useNoteTabs(sessionId)
  const transcripts = useSession(sessionId, (session) => session?.transcript ?? NONE)
  const selected = useSession(sessionId, (session) => session?.ui.selected_tab)
  const selectTab = (selected_tab: string) =>
    useAppStore.getState().setSessionV2Ui(sessionId, { selected_tab })

  // Stands after the hooks above, since React needs the same hooks to run on each render.
  if (isLoading) return <LoadingText />
  // Prefers a transcript without a language or marked `raw`. From `en` and `raw` it takes `raw`;
  // from `en` and `hi` it takes the first, `en`. An empty list gives undefined.
  const transcript = transcripts.find(({ lang }) => !lang || lang === 'raw') ?? transcripts[0]
  // A note tab may exist before its document does, so tabs alone don't count as results.
  const hasResults = phase === 'output' && (transcript !== undefined || notes.some((note) => note.document))
  if (!hasResults)
    return (
      <main className="flex flex-1 overflow-auto">
        <SessionState sessionId={sessionId} />
      </main>
    )

  // The transcript tab is there even without a transcript, so the list is never empty and
  // `tabs[0]` below exists.
  const tabs = [...notes.map((note) => note.id), TRANSCRIPT]
  // A stored tab that no longer exists, or none at all, falls back to the first tab: a note if
  // there is one, else the transcript.
  const activeTab = tabs.find((tab) => tab === selected) ?? tabs[0]!
  return (
    <Tabs value={activeTab} onValueChange={selectTab} className="flex min-h-0 flex-1 flex-col">
      <TabsList className="shrink-0 overflow-x-auto overflow-y-hidden bg-surface px-4">
        {notes.map((note) => (
          <TabsTrigger key={note.id} value={note.id} className="mb-0 shrink-0">
            {note.label}
          </TabsTrigger>
        ))}
        <TabsTrigger value={TRANSCRIPT} className="mb-0 shrink-0">
          Transcript
        </TabsTrigger>
      </TabsList>
      <main className="flex min-h-0 flex-1 overflow-auto p-5">
        {notes.map((note) => (
          <TabsContent key={note.id} value={note.id} className={paper}>
            <NoteBody sessionId={sessionId} tab={note} />
          </TabsContent>
        ))}
        <TabsContent value={TRANSCRIPT} className={transcript ? paper : 'flex flex-1'}>
          {transcript ? (
            <DocumentText sessionId={sessionId} document={transcript} />
          ) : (
            <SessionState sessionId={sessionId} />
          )}
        </TabsContent>
      </main>
    </Tabs>
  )
}

/**
 * Hides the inactive tabs by their `data-state`, whether or not their content stays mounted.
 */
const paper =
  'mx-auto h-fit w-full max-w-3xl rounded-lg border bg-surface px-8 py-7 shadow-card data-[state=inactive]:hidden'

/**
 * The widths differ from one another, as they also serve as keys.
 */
export const LoadingText = () => (
  <div role="status" aria-label="Loading" className="mx-auto flex w-full max-w-3xl flex-col gap-3 p-5">
    {['w-1/3', 'w-full', 'w-5/6', 'w-3/4', 'w-2/3', 'w-11/12'].map((width) => (
      <Skeleton key={width} className={`h-4 ${width}`} />
    ))}
  </div>
)
