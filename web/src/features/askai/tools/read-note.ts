/*
 * Answers an agent's request to read one document of a session, from its open editor if there is
 * one that holds the stored text, else from storage. Control runs from readNote to readContent,
 * which refuses, reads the transcript, reads the mounted editor or falls back to stored text. Both
 * kinds of text end up as the same list of sections with one version. A mounted read also records
 * the version and the section order against the editor, so that a later edit can be judged by what
 * the agent saw. Context is refreshed before its editor is read, because its text may have changed
 * elsewhere.
 */
import type { Editor } from '@tiptap/core'
import { withTimeLimit } from '@common/time-limit.ts'
import { hasUnsavedChanges, sessionOf, type SessionDocument } from '@/core/store'
import { fitsInResult, type ClientToolContext } from '@/features/agent'
import { editorMarkdown } from '@/features/editor'
import { committedRawTranscript, FIXED_SESSION_TABS, fixedTabForDocument } from '@/features/note'
import { readDocumentMarkdown, refreshIfChangedElsewhere, unsavedRequestOf } from '@/features/note/documents'
import { findContextDocument, isRecentlyLoaded, readForPage } from '@/features/recording/engine'
import { documentToSections } from '@/features/note/sections'
import { getPendingSuggestions, NoteToolError } from '../suggestions'
import {
  freeTextSection,
  noteVersion,
  readAgentSections,
  suggestionSummaryOf,
  type AgentSection,
} from './model/agent-sections'
import { rememberOrder } from './model/order-as-read'
import { jsonOf, sectionByKey, sectionKindOf, splitNoteSections, type NoteSegment } from './model/segments'
import { rememberVersion } from './model/version-as-read'
import {
  isBeingGenerated,
  lacksStoredText,
  noteDocumentOf,
  noteNameOf,
  openEditorOf,
  selectedTabOf,
  sessionDocumentsOf,
} from './session-lookups'

export interface ReadNoteInput {
  document_id?: string
  section_keys?: string[]
  include_text?: boolean
}

interface NoteName {
  document_id: string
  name: string
  access: 'read' | 'write'
}

interface NoteContent {
  /** The version of the whole note, even when only some sections are listed. */
  version: string
  /**
   * True when the sections came from an open editor. Stored text gives false, and then readNote
   * records no version for the message.
   */
  mounted: boolean
  sections: AgentSection[]
  notice?: string
  pending_suggestions?: ReturnType<typeof suggestionSummaryOf>[]
}

type NoteListEntry = NoteName & { active: boolean }

export type AgentNoteView = NoteName & NoteContent & { notes: NoteListEntry[] }

const TRANSCRIPT_NOTICE =
  'The transcript is already in your context, under transcript, and it never changes. Use that copy. Only if your context has no transcript, call read_note with document_id transcript and include_text true.'

export const UNREAD_NOTICE =
  'The text could not be loaded, so it is shown as empty. Do not assume that it is empty: tell the doctor, or try again.'

export async function readNote(
  sessionId: string,
  input: ReadNoteInput,
  { progress, messageId }: ClientToolContext,
): Promise<AgentNoteView> {
  // An empty document_id counts as left out, so it also falls back to the selected tab.
  const target = input.document_id || selectedTabOf(sessionId)
  const tab = fixedTabForDocument(sessionId, target)
  // A target that belongs to a fixed tab takes on the tab's id here. The checks in readContent
  // compare with such ids as context and transcript, so they must be given this id and not the raw
  // input.
  const note: NoteName = tab
    ? { document_id: tab.id, name: tab.name, access: 'read' }
    : { document_id: target, name: noteNameOf(sessionId, target), access: 'write' }
  progress({ message: `Reading ${note.name}…` })
  const content = await readContent(sessionId, note.document_id, input)
  const editor = content.mounted && openEditorOf(sessionId, note.document_id)
  // The version covers the whole note, even if section_keys picked a few sections. An edit based
  // on a partial read can therefore still be compared with the full note.
  if (editor) rememberVersion(editor, messageId, content.version)
  const view = { ...note, ...content, notes: listNotes(sessionId) }
  // A single section is returned whatever its size, since there are no smaller parts to offer by
  // key.
  if (content.sections.length < 2 || fitsInResult(view)) return view
  // The new notice replaces the one from readContent, while version and pending_suggestions stay.
  // The agent gets the other notices when it reads again by key.
  return { ...view, sections: [], notice: partsNotice(content.sections) }
}

/** Names the sections of a note that is too long for one answer. */
function partsNotice(sections: AgentSection[]): string {
  // Sizes are rounded up from the length of the JSON in characters: a payload of 1,200 characters
  // is listed as 2 kB.
  const parts = sections.map(
    ({ key, display_name, payload }) =>
      `"${key}" (${display_name || 'no title'}, ${Math.ceil(JSON.stringify(payload).length / 1000)} kB)`,
  )
  return `This is too long to read at once. Read at most 100 kB at a time with section_keys, from: ${parts.join(', ')}.`
}

function listNotes(sessionId: string): NoteListEntry[] {
  const tabs = FIXED_SESSION_TABS.filter(({ readable }) => readable).map(({ id, name }): NoteName => ({
    document_id: id,
    name,
    access: 'read',
  }))
  const notes = sessionDocumentsOf(sessionId).map(({ document_id }): NoteName => ({
    document_id,
    name: noteNameOf(sessionId, document_id),
    access: 'write',
  }))
  return [...tabs, ...notes].map((note) => ({
    ...note,
    active: note.document_id === selectedTabOf(sessionId),
  }))
}

async function readContent(
  sessionId: string,
  document_id: string,
  input: ReadNoteInput,
): Promise<NoteContent> {
  // Built on demand, because the error carries the current notes list for the agent to choose
  // another document_id from.
  const unreadable = (reason: string) =>
    new NoteToolError('no_active_document', `${reason} Use a document_id from the notes list.`, {
      document_id,
      notes: listNotes(sessionId),
    })
  if (document_id === 'records') throw unreadable('The Records tab cannot be read yet.')
  if (document_id === 'transcript') return readTranscript(sessionId, input.include_text === true)

  const busy = new NoteToolError('note_busy', 'That note is still being generated.', { document_id })
  // This check comes before any lookup of an editor or document, as a note being generated may
  // have no document yet and would otherwise be reported as unknown.
  if (isBeingGenerated(document_id)) throw busy
  if (document_id === 'context') await refreshOpenContext(sessionId)
  // The editor is looked up after the awaited refresh, so the read sees the refreshed text. An
  // editor that lacks its stored text is passed over, since reading it alone would leave that text
  // out.
  const editor = openEditorOf(sessionId, document_id)
  if (editor && !lacksStoredText(sessionId, document_id)) return readMountedNote(editor, input.section_keys)
  // Context leaves here, so the status check below applies to other notes only.
  if (document_id === 'context') return storedContent(await readContextMarkdown(sessionId))

  const document = noteDocumentOf(sessionId, document_id)
  if (!document) throw unreadable('No such note.')
  if (document.status !== 'success') throw busy
  return storedContent(await storedText(sessionId, document))
}

export function readMountedNote(editor: Editor, sectionKeys: readonly string[] = []): NoteContent {
  const sections = readAgentSections(editor)
  const pending = getPendingSuggestions(editor.state)
  // The result keeps the order of the note, not of sectionKeys, and a key given twice still lists
  // its section once.
  const listed = sectionKeys.length ? sections.filter(({ key }) => sectionKeys.includes(key)) : sections
  const notice = [
    missingNotice(sectionKeys, sections),
    indexNotice(listed, sections),
    ...splitNoteSections(editor.state.doc).map((section) =>
      sectionByKey(listed, section.key) ? besideNotice(section) : '',
    ),
  ]
    .filter(Boolean)
    .join(' ')
  // The order of all sections is recorded, not just the listed ones, because paths in an edit
  // count every section.
  rememberOrder(editor, sections)
  return {
    version: noteVersion(sections),
    mounted: true,
    sections: listed,
    ...(notice && { notice }),
    ...(pending.length > 0 && { pending_suggestions: pending.map(suggestionSummaryOf) }),
  }
}

/** Otherwise the agent that asks for "Advice" by its title would tell the doctor that the note has none. */
function missingNotice(wanted: readonly string[], all: AgentSection[]): string {
  const missing = wanted.filter((key) => !all.some((section) => section.key === key))
  if (missing.length === 0) return ''
  const keys = all.map(({ key, display_name }) => `"${key}" (${display_name || 'no title'})`)
  return `No section has the key "${missing.join('", "')}". The keys are: ${keys.join(', ')}.`
}

/** Otherwise the agent would address the first section that it was given as /sections/0. */
function indexNotice(listed: AgentSection[], all: AgentSection[]): string {
  // Compares by identity, which works because listed is filtered from the same array. With
  // sections a, b, c, asking for b gives "b" is /sections/1, while asking for a and b needs no
  // notice: their positions already match.
  if (listed.every((section, index) => section === all[index])) return ''
  const paths = listed.map((section) => `"${section.key}" is /sections/${all.indexOf(section)}`)
  return `Paths in edit_note count every section of the note: ${paths.join(', ')}.`
}

/** What is typed below a list is no part of the section's payload, but is published too. */
function besideNotice(section: NoteSegment): string {
  if (section.kind !== 'block' || sectionKindOf(section) === 'NARRATIVE') return ''
  const beside = documentToSections({ content: [jsonOf(section.node)] })
    .filter(({ kind }) => kind === 'NARRATIVE')
    .map(({ display_name, payload }) => `${display_name}: ${String(payload.markdown)}`)
  if (!beside.length) return ''
  return `The section "${section.key}" also holds this text, which only the doctor can change there: "${beside.join('\n\n')}".`
}

async function readTranscript(sessionId: string, includeText: boolean): Promise<NoteContent> {
  const transcript = committedRawTranscript(sessionOf(sessionId))
  if (!transcript) {
    const message = 'There is no transcript yet. It appears once the recording has been processed.'
    throw new NoteToolError('note_busy', message, { document_id: 'transcript' })
  }
  // Text that is already loaded is held back unless asked for. Blank or unloaded content skips
  // this branch and goes on to storedText, even without include_text.
  if (transcript.content?.trim() && !includeText)
    return { ...storedContent(''), sections: [], notice: TRANSCRIPT_NOTICE }
  return storedContent(await storedText(sessionId, transcript, true))
}

const REFRESH_LIMIT_MS = 3000

/** The open tab looks only once a minute for changes from another computer. */
async function refreshOpenContext(sessionId: string): Promise<void> {
  const document = openEditorOf(sessionId, 'context') && findContextDocument(sessionId)
  if (!document) return
  const isEdited = () => hasUnsavedChanges(sessionId, 'context')
  const refresh = () => refreshIfChangedElsewhere(sessionId, document.document_id, isEdited)
  // A failed refresh is ignored, so the read carries on with the text at hand.
  await withTimeLimit(REFRESH_LIMIT_MS, refresh).catch(() => {})
}

/** Empty when the session has no context, null when it could not be read. */
export async function readContextMarkdown(sessionId: string): Promise<string | null> {
  // Its text is still on its way from a partner, or from an earlier session
  if (sessionOf(sessionId)?.ui.context_summary_loading) return null
  await refreshOpenContext(sessionId)
  const editor = openEditorOf(sessionId, 'context')
  if (editor && !lacksStoredText(sessionId, 'context')) return editorMarkdown(editor)
  // Another computer may have created it since this page read the session
  if (!findContextDocument(sessionId)) await readForPage(sessionId).catch(() => {})
  // Looked up again because readForPage may just have added it.
  const document = findContextDocument(sessionId)
  // Without a recent load, a missing document does not prove that there is no context, so the
  // answer is null and not an empty text.
  if (!document && !isRecentlyLoaded(sessionId)) return null
  const stored = document ? await storedText(sessionId, document) : ''
  // An editor that gets this far lacks the stored text, so both parts are joined: stored "A" and
  // typed "B" give "A", a blank line, "B". If the stored part is null the result stays null, so
  // that a partial text is not taken for the whole.
  return editor && stored !== null ? [stored, editorMarkdown(editor)].filter(Boolean).join('\n\n') : stored
}

async function storedText(
  sessionId: string,
  { content, document_id, get_url }: SessionDocument,
  isTranscript = false,
): Promise<string | null> {
  if (isTranscript && content !== null) return content
  const unsaved = unsavedRequestOf(document_id)?.markdown
  // Tested against undefined, so a text that was emptied but not saved yet still wins over the
  // stored one.
  if (unsaved !== undefined) return unsaved
  // Another computer may have changed it since this page read it
  const stored = await readDocumentMarkdown(sessionId, document_id, get_url, isTranscript)
  // Falls back to the content the page holds when storage gives null or an empty text. If that is
  // empty too, the first result is returned, which keeps null (unread) apart from "" (empty).
  return stored || content || stored
}

function storedContent(text: string | null): NoteContent {
  const sections = [freeTextSection(text ?? '')]
  return {
    version: noteVersion(sections),
    mounted: false,
    sections,
    ...(text === null && { notice: UNREAD_NOTICE }),
  }
}
