/*
 * Renders the menu that adds a note to a session: blank, copied from a favourite or an earlier
 * session, or written again with another template. `view` holds the open sub-view, and `picked`
 * the earlier session whose notes are listed inside the copy sub-view. Picking a note or template,
 * or adding a blank note, closes the menu first and then works through `tabs`, so none of that
 * work relies on the menu staying open. Text typed before a blank note's editor is ready is either
 * saved later by `saveIfLeft` or shown back to the doctor.
 */
import type { JSONContent } from '@tiptap/core'
import { ChevronRight, Copy, FilePlus, Plus, RefreshCw, Star, type LucideIcon } from 'lucide-react'
import { useState, type ComponentProps } from 'react'
import { useNavigate } from 'react-router'
import { sleep } from '@common/sleep.ts'
import { hasTypedAhead, takeTypedAhead, typeAhead } from '@/core/input'
import { tellDoctor } from '@/core/messages'
import { isOnlyAnotherSessionOnScreen, useAppStore, useSession } from '@/core/store'
import { cn, formatDateTime, useMediaQuery } from '@/core/ui'
import { documentSaveQueue } from '@/features/note/documents'
import { blocksToMarkdown, textBlock } from '@/features/note/sections'
import { formatVisitLabel } from '@/features/patient'
import { whenCreated } from '@/features/recording/engine'
import { useFavouriteNotes } from '@/features/templates'
import { forAnotherSession, forAnyPatient } from '../for-another-session'
import type { SessionHistoryEntry } from '../patient-sessions'
import type { TabsController } from '../tabs/tabs-controller'
import { addedLabel } from './added-label'
import { copyNoteIntoSession, type SourceNote } from './copy-note'
import { Flyout, MenuHeading, MenuList, MenuRow, rowLook } from './menu-parts'
import { usePastSessionNotes } from './use-past-session-notes'

interface AddNoteMenuProps {
  sessionId: string
  tabs: Pick<
    TabsController,
    'addPendingTab' | 'removePendingTab' | 'revealTab' | 'handleAddNote' | 'streamAgUiRun'
  >
  close: () => void
  showConvertOption?: boolean
}

/**
 * The key order is the order of the entries in the menu, and the keys make up the SubView type. A
 * new key therefore also needs a condition in `offered` and a branch in `subView`, whose last
 * return otherwise shows the past sessions.
 */
const SUB_VIEWS = {
  savedNotes: { Icon: Star, title: 'Insert favourite note', detail: 'Reuse a note from any session' },
  copySessions: {
    Icon: Copy,
    title: 'Copy note from previous session',
    detail: 'Reuse a note from an earlier session',
  },
  stream: {
    Icon: RefreshCw,
    title: 'Convert to another template',
    // It is written from the transcript
    detail: 'Reformat this note, without your edits',
  },
}
type SubView = keyof typeof SUB_VIEWS

/** The content of the "Add or convert" popover. Sub-views are flyouts, or replace the menu in a narrow window. */
export function AddNoteMenu({ sessionId, tabs, close, showConvertOption = true }: AddNoteMenuProps) {
  const navigate = useNavigate()
  const isNarrow = useMediaQuery('(max-width: 639px)')
  // An empty string stands for a session without a patient, which hides the entry for earlier
  // sessions.
  const patientOid = useSession(sessionId, (session) => session?.patient_details?.oid ?? '')
  const templates = useAppStore((state) => state.userSelectedTemplatesList)
  const { notes: favouriteNotes } = useFavouriteNotes()
  const past = usePastSessionNotes({ sessionId, patientOid })
  const [view, setView] = useState<SubView | null>(null)
  const [picked, setPicked] = useState<SessionHistoryEntry | null>(null)

  // Runs on hover and on click. Without the early return, a click after the hover would clear the
  // picked session and fetch the list again. Opening the copy sub-view from another one starts
  // over at the list of sessions, with a fresh first page.
  const open = (next: SubView) => {
    if (next === view) return
    setView(next)
    if (next !== 'copySessions') return
    setPicked(null)
    past.fetchPastSessions()
  }

  // Shows a placeholder tab while the copy is made. Its id is the prefix plus the source note's
  // id, so 'pending-copy-note-' and note 'a1' give 'pending-copy-note-a1'. A failed copy resolves
  // to null after its own warning, so the placeholder is removed either way and only a real copy
  // is revealed.
  async function copy(pendingPrefix: string, sourceSessionId: string, note: SourceNote): Promise<void> {
    close()
    const pendingId = pendingPrefix + note.document_id
    tabs.addPendingTab(pendingId, note.document_name || 'Note')
    const id = await copyNoteIntoSession(sessionId, sourceSessionId, note)
    tabs.removePendingTab(pendingId)
    if (id) tabs.revealTab(id)
  }

  // Both promises are started before the first await, and `typeAhead` gets the still pending note,
  // so typing needn't wait for the note to exist. Text it returns found no note to go to, and is
  // shown to the doctor in full so that it isn't lost silently.
  async function addBlankNote(): Promise<void> {
    const created = whenCreated(sessionId)
    const newNote = tabs.handleAddNote()
    const lostText = await typeAhead(newNote)
    // The save itself isn't awaited: it may poll for as long as the text waits for an editor, and
    // lost text has to be reported without that delay.
    void saveIfLeft(await created, await newNote)
    if (!lostText) return
    tellDoctor({
      sessionId,
      text: 'The note could not be added. You typed:',
      details: lostText,
      needsDoctor: true,
    })
  }

  // Only the narrow layout gets a way back, because there the sub-view has replaced the menu. In
  // the wide layout the menu stays visible beside the flyout.
  const heading = (wide: string, narrow: string) => (
    <MenuHeading title={isNarrow ? narrow : wide} onBack={isNarrow ? () => setView(null) : undefined} />
  )

  // Favourites and templates are already loaded, so their lists are passed as 'ready'. What
  // remains after those two branches is the copy sub-view, which has two levels: the notes of
  // `picked` if a session is picked, else the sessions. A favourite is copied with this session's
  // own id as the source and is adapted for any patient.
  function subView(shown: SubView) {
    if (shown === 'savedNotes')
      return (
        <>
          {heading('Favourite notes', 'Favourite notes')}
          <MenuList
            list={{ status: 'ready', items: favouriteNotes }}
            emptyText="No favourite notes yet"
            renderRow={(note) => (
              <MenuRow
                key={note.document_id}
                title={note.document_name || 'Untitled note'}
                detail={addedLabel(note.added_at)}
                onPick={() => void copy('pending-saved-note-', sessionId, { ...note, adapt: forAnyPatient })}
              />
            )}
          />
        </>
      )
    if (shown === 'stream')
      return (
        <>
          {heading('Stream with AI', SUB_VIEWS.stream.title)}
          <MenuList
            list={{ status: 'ready', items: templates }}
            emptyText="No templates in your library"
            renderRow={(template) => (
              <MenuRow
                key={template.id}
                title={template.name}
                onPick={() => {
                  close()
                  tabs.streamAgUiRun(template)
                }}
              />
            )}
          />
          <hr className="-mx-1 my-1" />
          <button
            type="button"
            className={cn(rowLook, 'font-medium text-foreground-primary-default')}
            onClick={() => void navigate('/template')}
          >
            <Plus aria-hidden className="size-4" />
            Create custom template
          </button>
        </>
      )
    if (picked)
      return (
        <>
          <MenuHeading title={formatVisitLabel(picked.created_at)} onBack={() => setPicked(null)} />
          <MenuList
            list={past.sessionNotes}
            emptyText="No notes in this session"
            renderRow={(note) => (
              <MenuRow
                key={note.document_id}
                title={note.document_name || 'Untitled note'}
                onPick={() => {
                  // The visit's date goes into `adapt`, so that readings from that visit carry it
                  // in the copy and don't pass for today's.
                  const { date } = formatDateTime(picked.created_at ?? '')
                  const adapt = (earlier: JSONContent) => forAnotherSession(earlier, date)
                  void copy('pending-copy-note-', picked.txn_id, { ...note, adapt })
                }}
              />
            )}
          />
        </>
      )
    return (
      <>
        {heading('Select a past session', SUB_VIEWS.copySessions.title)}
        <MenuList
          list={past.sessions}
          emptyText="No past sessions found for this patient"
          onNearEnd={past.fetchMoreSessions}
          renderRow={(session) => (
            <MenuRow
              key={session.txn_id}
              title={formatVisitLabel(session.created_at)}
              onPick={() => {
                // `fetchSessionNotes` resets its list to loading before it awaits anything, so the
                // notes of a session picked earlier don't appear under the new heading.
                setPicked(session)
                void past.fetchSessionNotes(session.txn_id)
              }}
            />
          )}
        />
      </>
    )
  }

  // A narrow window has no room for a flyout beside the menu, so the sub-view is returned in its
  // place.
  if (isNarrow && view) return <div className="w-80">{subView(view)}</div>
  // Entries that would lead nowhere are left out: favourites need at least one note, and earlier
  // sessions need a patient. The caller decides about conversion.
  const offered = {
    savedNotes: favouriteNotes.length > 0,
    copySessions: patientOid !== '',
    stream: showConvertOption,
  }
  return (
    <div className="w-80">
      <MenuEntry
        Icon={FilePlus}
        title="Add blank note"
        detail="Adds a new note tab"
        onPointerEnter={() => setView(null)}
        onClick={() => {
          close()
          void addBlankNote()
        }}
      />
      {(Object.keys(SUB_VIEWS) as SubView[])
        .filter((entry) => offered[entry])
        .map((entry) => (
          <div key={entry} className="relative">
            <MenuEntry
              {...SUB_VIEWS[entry]}
              aria-expanded={view === entry}
              onPointerEnter={() => !isNarrow && open(entry)}
              // In the wide layout this is for keyboard users.
              onClick={() => open(entry)}
            />
            {view === entry && <Flyout>{subView(entry)}</Flyout>}
          </div>
        ))}
    </div>
  )
}

/**
 * The chevron depends on whether `aria-expanded` was passed, not on its value. A closed sub-view
 * entry passes false and still shows it, while "Add blank note" passes nothing and has none.
 */
function MenuEntry({
  Icon,
  title,
  detail,
  ...button
}: { Icon: LucideIcon; title: string; detail: string } & ComponentProps<'button'>) {
  return (
    <button type="button" className={cn(rowLook, 'aria-expanded:bg-ink/10')} {...button}>
      <Icon aria-hidden className="size-4 shrink-0 text-ink-soft" />
      <span className="flex-1">
        <span className="block font-medium">{title}</span>
        <span className="block text-xs text-ink-faint">{detail}</span>
      </span>
      {'aria-expanded' in button && <ChevronRight aria-hidden className="size-4 text-ink-faint" />}
    </button>
  )
}

/** Saves what was typed for a new note if the doctor goes on to another session before its editor has taken the text. */
async function saveIfLeft(sessionId: string | null, documentId: string | null): Promise<void> {
  // Either id is null if the session or the note was not created, and then there is nothing to
  // save into.
  if (!sessionId || !documentId) return
  // Ends when the text no longer waits, or when only another session is on screen and this note's
  // editor can't be expected to take it. Until then it looks again every 300 ms.
  while (hasTypedAhead(documentId) && !isOnlyAnotherSessionOnScreen(sessionId)) await sleep(300)
  const content = takeTypedAhead(documentId)?.lines.map((text) => textBlock('paragraph', text))
  // Each typed line becomes a paragraph, so 'Fever' and 'Since Monday' make two. With nothing left
  // to take, the return keeps an empty document from being queued over the note.
  if (!content?.length) return
  await documentSaveQueue({
    sessionId,
    documentId,
    json: { type: 'doc', content },
    markdown: blocksToMarkdown(content),
  })
}
