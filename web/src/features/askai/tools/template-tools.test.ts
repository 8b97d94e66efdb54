/*
 * Runs the template and note creation tools against a test server and a real store, and checks
 * both their results and the error codes they reject with. Every test starts from freshly loaded
 * modules, so neither the library nor the session carries over. A test then sets up what its case
 * needs: a failing request, a session phase, or a registered workspace that creates the notes.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { clinicalNotesId } from '@services/sample/templates.ts'
import type { SessionContent, SessionDocument } from '@/core/store'
// Preloaded, since on a busy machine the import would use up the first test's timeout
import './new-note-tools'

const SESSION = 'session'
const call = { requestId: 1, signal: new AbortController().signal, progress: () => {} }
/**
 * It has what generating a note asks for: an ended visit and a transcript with text. Tests
 * override one part to see the refusal for it.
 */
const ENDED_VISIT: Partial<SessionContent> = {
  phase: 'output',
  user_status: 'commit',
  transcript: [{ status: 'success', content: 'Hello' } as SessionDocument],
}

/** A fresh page, which has read nothing yet. */
async function openPage() {
  // Everything is imported here and not at the top, so that the tools, the store and the server
  // helpers share the module instances made since the last reset.
  const { configWrites } = await import('@/core/stand-ins.testing')
  const server = await (await import('@/features/templates/library.testing')).connectUserConfig()
  const { useAppStore } = await import('@/core/store')
  return {
    ...(await import('./template-tools')),
    ...(await import('./new-note-tools')),
    note: await import('@/features/note'),
    templates: await import('@/features/templates'),
    server,
    // Each entry is the complete list of template ids that one write sent, so the tests can check
    // the order and that nothing was dropped.
    sent: () => configWrites(server).map((data) => data['my_templates']),
    changeSession: (patch: Partial<SessionContent>) =>
      useAppStore.getState().setSessionV2Content(SESSION, patch),
  }
}

beforeEach(() => void vi.resetModules())

it('adds a template to the whole library, and writes nothing while that is unreadable', async () => {
  const page = await openPage()
  const add = (template_id: string) => page.addTemplateToLibrary(SESSION, { template_id })
  // Only the first read fails, so the same call succeeds on the next try without a new page.
  page.server.fail({ path: 'my_templates=true', status: 500, times: 1 })
  await expect(add(clinicalNotesId)).rejects.toMatchObject({ code: 'save_failed' })
  expect(await add(clinicalNotesId)).toMatchObject({ already_saved: true })
  // Every plain object inherits a "constructor", so a title lookup that did not check for own keys
  // would take this id for a known template.
  await expect(add('constructor')).rejects.toMatchObject({ code: 'template_not_found' })
  // A failed read, a template that is already saved and an unknown id all end without a write.
  expect(page.sent()).toEqual([])

  // Saving the library without its first entry makes sure that at least one template is unsaved
  // and can be added.
  const saved = (await page.listSavedTemplates(SESSION)).templates.slice(1)
  await page.templates.updateMyTemplates(saved)
  const { id, name } = (await page.listAllTemplates(SESSION)).templates.find((template) => !template.saved)!
  expect(await add(id)).toEqual({ saved: true, already_saved: false, template: { id, name } })
  expect(page.sent().at(-1)).toEqual([...saved.map((template) => template.id), id])
})

it('never reports a failed read as an empty list or an unknown template', async () => {
  const page = await openPage()
  page.server.fail({ path: '/voice/', status: 500 })
  // "any" is a session id for the two lists and a template id for the last function. The failure
  // has no limit, so it meets all three.
  for (const request of [page.listAllTemplates, page.listSavedTemplates, page.resolveTemplate])
    await expect(request('any')).rejects.toMatchObject({ code: 'templates_unavailable' })
})

it('creates a blank note only on screen, and not during processing', async () => {
  const page = await openPage()
  const create = () => page.createBlankNote(SESSION)
  await expect(create()).rejects.toMatchObject({ code: 'tabs_unavailable' })
  // The first call fails and later ones give "new", so one registration serves both the failing
  // and the successful case.
  const addBlankNote = vi
    .fn<() => Promise<string>>()
    .mockRejectedValueOnce(new Error('offline'))
    .mockResolvedValue('new')
  page.note.registerWorkspace(SESSION, { addBlankNote, streamTemplate: () => '' })
  await expect(create()).rejects.toMatchObject({ code: 'create_failed' })
  page.changeSession({ phase: 'processing' })
  await expect(create()).rejects.toMatchObject({ code: 'session_not_ready', data: { phase: 'processing' } })
  page.changeSession({
    phase: 'output',
    documents: [{ document_id: 'new', document_name: 'Note 2' } as SessionDocument],
  })
  // The workspace returns only the id. The name "Note 2" comes from the session's documents.
  expect(await create()).toEqual({ document_id: 'new', name: 'Note 2' })
})

it('generates a note only after the visit, and reports a run that fails to start', async () => {
  const page = await openPage()
  const create = () => page.createNoteFromTemplate(SESSION, { template_id: clinicalNotesId }, call)
  await expect(create()).rejects.toMatchObject({ code: 'session_not_ready' })
  page.changeSession({ ...ENDED_VISIT, transcript: [] })
  await expect(create()).rejects.toMatchObject({ code: 'no_transcript' })

  page.changeSession(ENDED_VISIT)
  page.server.fail({ path: '/agent/runs/', status: 400 })
  page.note.registerWorkspace(SESSION, {
    addBlankNote: async () => null,
    // The run is really started, so the 400 reaches the tool the way a failed run would, through
    // its stream key.
    streamTemplate({ id }) {
      page.note.startAgentRun({ streamKey: 'stream', sessionId: SESSION, templateId: id })
      return 'stream'
    },
  })
  onTestFinished(() => page.note.cancelAgentRun('stream'))
  await expect(create()).rejects.toMatchObject({ code: 'generation_failed' })
})

it('says that a generated note lacks what was corrected in other notes', async () => {
  const page = await openPage()
  page.changeSession(ENDED_VISIT)
  const wait = new AbortController()
  page.note.registerWorkspace(SESSION, {
    addBlankNote: async () => null,
    // Aborting as soon as the stream starts ends the tool's wait, so it reports "generating"
    // instead of waiting for the note.
    streamTemplate: () => (wait.abort(), 'stream'),
  })
  const created = await page.createNoteFromTemplate(
    SESSION,
    { template_id: clinicalNotesId },
    { ...call, signal: wait.signal },
  )
  expect(created).toMatchObject({
    status: 'generating',
    notice: expect.stringContaining('corrected dose') as string,
  })
})
