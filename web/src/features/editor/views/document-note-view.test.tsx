/*
 * Runs `DocumentNoteView` on a served note whose reads, writes and generation runs the tests
 * control. They check how a note opens, when it is saved and unpublished, and which text is left
 * after a generation. Most of them open a note with `openNote`, change it through the editor
 * helpers, and then compare the save status, the stored text and the publish state. Setting
 * `refuses` makes one kind of request fail, and clearing it ends the outage.
 */
import { act, fireEvent, screen, waitFor } from '@testing-library/react'
import { Node } from '@tiptap/pm/model'
import { createRef } from 'react'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { handleAuthDead, logout } from '@/core/request'
import { watchToasts } from '@/core/stand-ins.testing'
import { sessionOf, useAppStore } from '@/core/store'
import {
  acceptSuggestions,
  addSuggestions,
  dropSuggestions,
  getPendingSuggestions,
  type AskAiSuggestion,
} from '@/features/askai/suggestions'
import { discardUnsavedContent, documentSaveQueue } from '@/features/note/documents'
import { serveNote, textDocument } from '@/features/note/documents/documents.testing'
import { newPrescribedMedicationsSection, sectionToBlock } from '@/features/note/sections'
import { scribeService } from '@/features/recording/engine'
import { everyKindSections } from '@services/sample/every-kind-note.ts'
import { DocumentNoteView, type NoteViewHandle } from '..'
import { clickInto, leave, typeAtEnd } from '../editor.testing'
import type { DocumentNoteViewProps } from './document-note-view'
import { editableEditor, renderView, streamSections } from './views.testing'

// Pauses made with `sleep` end at once, while the module's other exports stay real.
vi.mock('@common/sleep.ts', async (load) => ({ ...(await load<object>()), sleep: async () => {} }))
// Replaces the sign-out with a spy, so that the tests of an expired login can count its calls
// without leaving the page.
vi.mock('@/core/request/sign-out', () => ({ logout: vi.fn(), isSigningOut: () => false }))

type ServedNote = ReturnType<typeof serveNote>

/**
 * Builds a new element for the same note, so a test can rerender it with other props, such as a
 * `streamTrigger` that starts a regeneration.
 */
const view = ({ documentId }: ServedNote, props?: Partial<DocumentNoteViewProps>) => (
  <DocumentNoteView sessionId="s1" documentId={documentId} {...props} />
)

/**
 * Resolves once the note can be edited. A note that opens as a panel or starts by generating has
 * to be rendered with `serveNote` and `renderView` instead.
 */
async function openNote(stored: Parameters<typeof serveNote>[0] = { json: textDocument('Rest') }) {
  const note = serveNote(stored)
  const ref = createRef<NoteViewHandle>()
  const page = renderView(view(note, { ref }))
  return { ...note, page, ref, editor: await editableEditor(note) }
}

/**
 * Leaving the editor triggers the save. The server still refuses writes afterwards, so the caller
 * must clear `refuses` before a retry can succeed.
 */
async function failToSave({ server, editor }: Awaited<ReturnType<typeof openNote>>) {
  server.refuses.write = 503
  await typeAtEnd(editor, ' well')
  await leave(editor)
  await screen.findByText('This note could not be saved.')
}

describe('opening', () => {
  it('generates nothing after a failed read, and reads again on request', async () => {
    const note = serveNote({ markdown: 'Rest' })
    note.server.refuses.storage = 503
    renderView(view(note, { errorAction: { label: 'Generate', onClick() {} } }))
    await screen.findByText('Failed to load document')
    note.server.refuses = {}
    fireEvent.click(screen.getByRole('button', { name: 'Try again' }))
    expect((await editableEditor(note)).getText()).toBe('Rest')
    // A failed read doesn't mean that there is no note: a run started here could replace the
    // stored text.
    expect([note.server.runs, note.server.updates]).toEqual([[], []])
  })

  it('falls back to the markdown for JSON that cannot be read', async () => {
    const { editor } = await openNote({
      json: { type: 'doc', content: [{ type: 'chart' }] },
      markdown: 'Rest',
    })
    expect(editor.getText()).toBe('Rest')
  })

  // None of these notes may start a run by itself. The first has the same JSON as in the test
  // above, but no markdown to fall back on.
  it.each([
    ['unreadable JSON', { json: { type: 'doc', content: [{ type: 'chart' }] } }, 'Failed to load document'],
    ['a failed note', { record: { status: 'failure' } }, 'Failed to generate note'],
    ['an unfinished note', { record: { status: 'in-progress' } }, 'Your notes did not finish generating'],
    ['an empty note without a template', { record: { template_id: '' } }, 'We could not generate your notes'],
  ])('shows a panel for %s', async (_name, stored, title) => {
    const note = serveNote(stored)
    renderView(view(note))
    await screen.findByRole('heading', { name: title })
    expect(note.server.runs).toEqual([])
  })

  it.each(['its status is read again', 'the doctor resumes the generation'])(
    'shows a note that another computer has finished since, once %s',
    async (event) => {
      const note = serveNote({ record: { status: 'in-progress' } })
      vi.spyOn(scribeService, 'getSessionDetails').mockResolvedValue({ ok: false, status_code: 503 })
      const page = renderView(view(note))
      await screen.findByRole('heading', { name: 'Your notes did not finish generating' })
      // Changes the stored note after the panel is shown, as another computer would. Either event
      // must then make the view read it again, and resuming must not start a run, as the text
      // already exists.
      note.server.json = textDocument('Rest')
      if (event === 'the doctor resumes the generation')
        page.rerender(view(note, { streamTrigger: 'manual' }))
      else
        act(() => useAppStore.getState().setSessionV2Document('s1', note.documentId, { status: 'success' }))
      expect((await editableEditor(note)).getText()).toBe('Rest')
      expect(note.server.runs).toEqual([])
    },
  )

  it('reads the note again after something was copied into it', async () => {
    const note = await openNote()
    note.server.json = textDocument('Rest, and the lab results')
    act(() => useAppStore.getState().setSessionV2Ui('s1', { pending_reload_doc_id: note.documentId }))
    await screen.findByText('Rest, and the lab results')
    // The request to reload is cleared once it has been met, and showing the new text counts as no
    // edit, so nothing is written back.
    expect([sessionOf('s1')!.ui.pending_reload_doc_id, note.jsonWrites()]).toEqual([null, 0])
  })
})

describe('saving', () => {
  it('unpublishes a note on an edit, but not on a click', async () => {
    const note = await openNote({
      json: textDocument('Rest'),
      record: { publish: { emr_webhook: { status: 'success' } } },
    })
    await clickInto(note.editor)
    await leave(note.editor)
    // With nothing to write, `save` still resolves to true: it tells that nothing is left unsaved,
    // not that a request was sent.
    expect([await note.ref.current!.save(), note.server.updates]).toEqual([true, []])
    await typeAtEnd(note.editor, ' well')
    expect(note.saveStatus()).toBe('typing')
    await leave(note.editor)
    await waitFor(() => expect(note.saveStatus()).toBe('synced'))
    expect([note.storedMarkdown(), note.jsonWrites()]).toEqual(['Rest well', 1])
    expect(note.record()!.publish.emr_webhook!.status).toBe('unpublished')
  })

  it('keeps a note published when only a blank entry or row is added', async () => {
    const sections = everyKindSections.filter(({ kind }) => /^(DIAGNOSIS|MEDICATION_TABLE)$/.test(kind))
    const note = await openNote({
      json: { type: 'doc', content: sections.map(sectionToBlock) },
      record: { publish: { emr_webhook: { status: 'success' } } },
    })
    // Each click changes the document in the editor, yet no update is sent, because a blank entry
    // or row adds nothing to the note's text.
    for (const name of ['Add an entry to Diagnosis', 'Add a sub-label', 'Add row']) {
      fireEvent.click(await screen.findByRole('button', { name }))
      expect([await note.ref.current!.save(), note.server.updates]).toEqual([true, []])
    }
  })

  it('keeps a note published when a suggestion is dismissed or a column resized', async () => {
    const section = everyKindSections.find(({ kind }) => kind === 'LAB_INVESTIGATIONS')!
    const note = await openNote({
      json: {
        type: 'doc',
        content: [
          sectionToBlock(section),
          newPrescribedMedicationsSection('suggested', 1, [{ drug_name: 'Zinc 20 mg' }]),
        ],
      },
      record: { publish: { emr_webhook: { status: 'success' } } },
    })
    for (const name of ['Dismiss Chest X-ray', 'Dismiss Zinc 20 mg'])
      fireEvent.click(await screen.findByRole('button', { name }))
    // The suggestion was this section's one medication, so dismissing it takes the whole section
    // away.
    expect(note.editor.getText()).not.toContain('Prescribed Medications')
    // Dismissals and widths are stored, so the count of writes rises to 2 and then to 3, but they
    // leave the publish status alone.
    expect([await note.ref.current!.save(), note.jsonWrites()]).toEqual([true, 2])
    const { view, state } = note.editor
    // Position 1 lies just inside the first block, so the width goes to the first node within the
    // section, not to the section itself.
    act(() => view.dispatch(state.tr.setNodeAttribute(1, 'columnWidths', { remarks: 300 })))
    expect([await note.ref.current!.save(), note.jsonWrites()]).toEqual([true, 3])
    expect(note.record()!.publish.emr_webhook!.status).toBe('success')
  })

  it('keeps a note published when only a blank or a blank line is typed', async () => {
    const section = everyKindSections.find(({ kind }) => kind === 'NARRATIVE')!
    const note = await openNote({
      json: { type: 'doc', content: [sectionToBlock(section)] },
      record: { publish: { emr_webhook: { status: 'success' } } },
    })
    const status = () => note.record()!.publish.emr_webhook!.status
    const { view, state } = note.editor
    // Position 0 is the section block itself, whose heading gets a trailing blank.
    act(() => view.dispatch(state.tr.setNodeAttribute(0, 'displayName', `${section.display_name} `)))
    await typeAtEnd(note.editor, ' ')
    act(() => void note.editor.commands.splitBlock())
    // The three blank changes are written together, once, and the status stays; the first real
    // word then unpublishes the note.
    expect([await note.ref.current!.save(), note.jsonWrites(), status()]).toEqual([true, 1, 'success'])
    await typeAtEnd(note.editor, 'well')
    expect([await note.ref.current!.save(), status()]).toEqual([true, 'unpublished'])
  })

  it('unpublishes a note when a save that failed is followed by one of only a blank', async () => {
    const note = await openNote({
      json: textDocument('Rest'),
      record: { publish: { emr_webhook: { status: 'success' } } },
    })
    // After an outage, a save first reads the note
    vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 3_600_000)
    note.server.refuses.read = 503
    // `map` doesn't wait, so the second save is requested while the first is still pending. The
    // real edit is in the first, and the second adds just a blank.
    const saves = [' well', ' '].map((text) => {
      const { view, state } = note.editor
      // The document of "Rest" has size 6, so the text goes in at 5, right after the last letter
      // and before the paragraph's closing token.
      act(() => view.dispatch(state.tr.insertText(text, state.doc.content.size - 1)))
      return note.ref.current!.save()
    })
    expect(await Promise.all(saves)).toEqual([false, false])
    delete note.server.refuses.read
    // The edit that never arrived must still count here. Judged by the latest change alone, a
    // blank, the note would stay published with other text.
    expect(await note.ref.current!.save()).toBe(true)
    expect(note.record()!.publish.emr_webhook!.status).toBe('unpublished')
  })

  it('keeps a note published when an edit is undone, but saves an undo made after the edit was saved', async () => {
    const note = await openNote({
      json: textDocument('Rest'),
      record: { publish: { emr_webhook: { status: 'success' } } },
    })
    const undo = () => act(async () => void note.editor.commands.undo())
    await typeAtEnd(note.editor, ' well')
    await undo()
    await leave(note.editor)
    // The undo brings back the stored text before anything was sent, so there is nothing to save
    // and the status returns to idle.
    expect([note.saveStatus(), await note.ref.current!.save(), note.server.updates]).toEqual([
      'idle',
      true,
      [],
    ])

    // This time the edit is saved first. The undo then differs from what is stored, so it needs a
    // second write.
    await typeAtEnd(note.editor, ' well')
    await note.ref.current!.save()
    await undo()
    await note.ref.current!.save()
    expect([note.storedMarkdown(), note.jsonWrites()]).toEqual(['Rest', 2])
  })

  it.each(['a repeated save', 'a regeneration'])('unpublishes a note on %s', async (change) => {
    const note = await openNote({
      json: textDocument('Rest'),
      record: { publish: { emr_webhook: { status: 'success' } } },
    })
    // The regeneration replaces the note with the streamed text, while the other branch sends the
    // edit of a failed save again with the button. Either way the published text is out of date.
    if (change === 'a regeneration') {
      note.page.rerender(view(note, { streamTrigger: 'manual' }))
      await streamSections(note, 'Cough')
      note.emit({ type: 'RUN_FINISHED' })
    } else {
      note.server.refuses.write = 503
      await typeAtEnd(note.editor, ' well')
      await leave(note.editor)
      const retry = await screen.findByRole('button', { name: 'Try again' })
      note.server.refuses = {}
      fireEvent.click(retry)
    }
    await waitFor(() => expect(note.record()!.publish.emr_webhook!.status).toBe('unpublished'))
  })

  it('saves what was typed during a save', async () => {
    const note = await openNote()
    // Writes hang until `release` is called, so " two" is typed while the save of " one" is still
    // under way.
    const release = note.holdWrites()
    await typeAtEnd(note.editor, ' one')
    await leave(note.editor)
    await typeAtEnd(note.editor, ' two')
    release()
    await waitFor(() => expect(note.record()!.content).toBe('Rest one'))
    // The finished save covered just the first word, so it must not mark the note as synced.
    // Closing the note then saves the rest.
    expect(note.saveStatus()).toBe('typing')
    note.page.unmount()
    await waitFor(() => expect(note.storedMarkdown()).toBe('Rest one two'))
  })

  it('saves while the doctor goes on typing, and after a pause', async () => {
    const note = await openNote()
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    const pass = (seconds: number) => act(() => vi.advanceTimersByTimeAsync(seconds * 1000))
    const undo = () => act(async () => void note.editor.commands.undo())
    await typeAtEnd(note.editor, ' well')
    // Text that was typed and undone leaves nothing to save, even after 20 seconds.
    await undo()
    await pass(20)
    expect(note.server.updates).toEqual([])

    // One digit is typed each second. The first write ends with the tenth digit, so steady typing
    // is saved without waiting for a pause.
    for (const digit of '123456789012') {
      await typeAtEnd(note.editor, digit)
      await pass(1)
    }
    expect([note.storedMarkdown(), note.jsonWrites(), note.saveStatus()]).toEqual([
      'Rest1234567890',
      1,
      'typing',
    ])
    // The last two digits are saved in the pause.
    await pass(5)
    expect([note.storedMarkdown(), note.jsonWrites(), note.saveStatus()]).toEqual([
      'Rest123456789012',
      2,
      'synced',
    ])
    // Takes back just the last digit, so the saves in between have neither cleared the undo
    // history nor taken the focus.
    await undo()
    expect([note.editor.getText(), note.editor.view.hasFocus()]).toEqual(['Rest12345678901', true])
  })

  it('retries a failed save when the network returns, also that of a closed note', async () => {
    const note = await openNote()
    await failToSave(note)
    const reconnect = () => act(async () => void window.dispatchEvent(new Event('online')))
    // The network is back, but the server still refuses. This failed attempt must not use up the
    // retry, as the next event has to try again.
    await reconnect()
    note.server.refuses = {}
    await reconnect()
    await waitFor(() => expect([note.saveStatus(), note.storedMarkdown()]).toEqual(['synced', 'Rest well']))

    note.server.refuses.write = 503
    await typeAtEnd(note.editor, ' done')
    note.page.unmount()
    // The view is gone by now, so the failed text must be held outside it for the event to send
    // it.
    await waitFor(() => expect(note.saveStatus()).toBe('error'))
    note.server.refuses = {}
    await reconnect()
    await waitFor(() => expect(note.storedMarkdown()).toBe('Rest well done'))
  })

  it('keeps the text of a failed save, also when the note is closed and opened again', async () => {
    const note = await openNote()
    const toasts = watchToasts()
    await failToSave(note)
    note.page.unmount()
    // With the note closed, its own message can't be seen, so a toast tells of the failure.
    await waitFor(() => expect(toasts).toContain('This note could not be saved.'))

    note.server.refuses = {}
    renderView(view(note))
    // The text comes from the failed save, not from the server, which still holds "Rest". Opening
    // the note also saves it without another edit.
    expect((await editableEditor(note)).getText()).toBe('Rest well')
    await waitFor(() => expect(note.saveStatus()).toBe('synced'))
    expect([note.storedMarkdown(), screen.queryByText('This note could not be saved.')]).toEqual([
      'Rest well',
      null,
    ])
  })

  // Reports a dead login and lets 2.5 seconds pass, enough for the sign-out to be called if
  // nothing prevents it. Real timers return at the end, as the waits that follow need them.
  async function expire() {
    vi.useFakeTimers()
    handleAuthDead()
    await act(() => vi.advanceTimersByTimeAsync(2500))
    vi.useRealTimers()
  }

  it('stays on the page with unsaved edits when the login expires, and tells the doctor', async () => {
    const note = await openNote()
    const toasts = watchToasts()
    await failToSave(note)
    await expire()
    expect(toasts.at(-1)).toMatch(/expired.*unsaved changes/)
    expect(logout).not.toHaveBeenCalled()

    note.server.refuses = {}
    // Once the edit is stored, nothing holds the page any more, and the same expiry signs out.
    await act(() => note.ref.current!.save())
    await expire()
    expect(logout).toHaveBeenCalledOnce()
  })

  it('also stays when a save of the context has failed', async () => {
    const note = await openNote()
    const documentId = 'context-document'
    // The queue keeps failed content after the test has ended, and that would hold back the
    // sign-out in later tests too.
    onTestFinished(() => discardUnsavedContent(documentId))
    note.server.refuses.write = 503
    await documentSaveQueue({ sessionId: 's1', documentId, json: { type: 'doc' }, markdown: 'Allergic' })
    // Forgets the call from the test before, which would make the check below fail.
    vi.mocked(logout).mockClear()
    await expire()
    expect(logout).not.toHaveBeenCalled()
  })

  it('saves on unload, and prompts only while something is unsaved', async () => {
    const note = await openNote()
    // `dispatchEvent` returns false when a listener has prevented the default, which is how a page
    // asks for the browser's prompt. True means that the page may close without one.
    const mayLeave = () => window.dispatchEvent(new Event('beforeunload', { cancelable: true }))
    await typeAtEnd(note.editor, ' well')
    expect(mayLeave()).toBe(false)
    await waitFor(() => expect(note.saveStatus()).toBe('synced'))
    expect([mayLeave(), note.storedMarkdown()]).toEqual([true, 'Rest well'])
  })

  it('saves an emptied note as empty, and does not generate it again', async () => {
    const note = await openNote({ json: textDocument('Rest'), markdown: 'Rest' })
    await clickInto(note.editor)
    await act(async () => void note.editor.commands.clearContent())
    note.page.unmount()
    await waitFor(() => expect(note.saveStatus()).toBe('synced'))
    // An emptied note could pass for one that was never generated, so opening it again must give
    // an editor and no run.
    renderView(view(note))
    expect([(await editableEditor(note)).getText(), note.storedMarkdown(), note.server.runs]).toEqual([
      '',
      '',
      [],
    ])
  })

  it('keeps what the assistant has suggested while the note is closed, unless the note has changed', async () => {
    const note = await openNote({ json: { type: 'doc', content: everyKindSections.map(sectionToBlock) } })
    const reopen = async () => {
      const { unmount } = renderView(view(note))
      return { editor: await editableEditor(note), unmount }
    }
    // An empty range at the very start, so the accepted text becomes the first block of the note.
    const place = { from: 0, to: 0 }
    const suggestion: AskAiSuggestion = {
      id: 'suggestion',
      sessionId: 's1',
      documentId: note.documentId,
      sectionKey: '',
      requestId: 1,
      kind: 'section',
      summary: 'Add a line',
      view: { before: '', after: 'Suggested', sectionName: '' },
      guard: { ...place, mode: 'position', fingerprint: 'position' },
      edits: [
        {
          ...place,
          index: 0,
          kind: 'blocks',
          nodes: [Node.fromJSON(note.editor.schema, textDocument('Suggested').content?.[0])],
        },
      ],
    }
    await typeAtEnd(note.editor, ' well')
    await act(async () => void addSuggestions(note.editor, [suggestion]))
    note.page.unmount()
    await waitFor(() => expect(note.saveStatus()).toBe('synced'))

    const second = await reopen()
    // Opens and closes the note once without touching the suggestion, to show that it survives
    // more than one round.
    second.unmount()
    const third = await reopen()
    await act(async () => void acceptSuggestions(third.editor, ['suggestion']))
    expect(third.editor.state.doc.firstChild!.textContent).toBe('Suggested')

    await act(async () => void addSuggestions(third.editor, [suggestion]))
    // Dropping a session's suggestions must also clear those already shown in an open editor.
    act(() => dropSuggestions('s1'))
    expect(getPendingSuggestions(third.editor.state)).toEqual([])

    await act(async () => void addSuggestions(third.editor, [suggestion]))
    third.unmount()
    await waitFor(() => expect(note.saveStatus()).toBe('synced'))
    note.server.json = textDocument('Written elsewhere')
    // Clears the content held in the store, so that the view reads the new text. The suggestion
    // was made for the old one and must not be offered on it.
    useAppStore.getState().setSessionV2Document('s1', note.documentId, { content: null })
    expect(getPendingSuggestions((await reopen()).editor.state)).toEqual([])
  })

  it('saves a programmatic change on request', async () => {
    const note = await openNote()
    // Goes in at position 1, the start of the first paragraph, without focus or typing, so it
    // rests on `save` alone to notice the change.
    await act(async () => note.editor.view.dispatch(note.editor.state.tr.insertText('Bed ', 1)))
    await act(() => note.ref.current!.save())
    expect(note.storedMarkdown()).toBe('Bed Rest')
  })
})

describe('generating', () => {
  it('generates a note that has nothing stored, once', async () => {
    const note = serveNote()
    const page = renderView(view(note))
    await screen.findByText('SOAP is generating')
    await streamSections(note, 'Cough')
    const streamedText = await screen.findByText('Cough')
    note.emit({ type: 'RUN_FINISHED' })
    await typeAtEnd(await editableEditor(note), 'Edited')
    // The streamed element is still in the page, so the editor has taken it over instead of
    // drawing the text anew, which could make the page jump.
    expect([streamedText.isConnected, note.saveStatus()]).toEqual([true, 'typing'])
    page.unmount()
    await waitFor(() => expect(note.storedMarkdown()).toBe('### Part 0\n\nCough\n\nEdited'))
    renderView(view(note))
    expect((await editableEditor(note)).getText()).toContain('Edited')
    expect(note.server.runs).toHaveLength(1)
  })

  it('returns to the edited note when its regeneration fails', async () => {
    const note = serveNote()
    const page = renderView(view(note))
    await streamSections(note, 'Cough')
    note.emit({ type: 'RUN_FINISHED' })
    await typeAtEnd(await editableEditor(note), 'Edited')
    page.rerender(view(note, { streamTrigger: 'manual' }))
    await waitFor(() => expect(note.server.runs).toHaveLength(2))
    note.emit({ type: 'RUN_ERROR' })
    // Both the generated and the typed text are back. They run together because `textContent` puts
    // nothing between two paragraphs.
    expect((await editableEditor(note)).state.doc.textContent).toBe('CoughEdited')
  })

  it('says that the transcript is not ready', async () => {
    const note = serveNote()
    renderView(view(note))
    await streamSections(note)
    // The wording of the error selects the panel here, so the two have to be changed together.
    note.emit({ type: 'RUN_ERROR', message: 'Missing document_path' })
    await screen.findByText("Your transcript isn't ready yet")
  })

  // Each row gives the last event, the text that the server has written by then, the text to be
  // shown, and the toasts. A row without an event ends with the stream just closing.
  it.each([
    ['finishes', { type: 'RUN_FINISHED' }, undefined, 'Half', []],
    ['breaks after the server has written it', undefined, 'Whole new note', 'Whole new note', []],
    ['breaks and leaves the old note', undefined, undefined, 'Rest well', ['Failed to generate note']],
  ])(
    'shows the right text when a regeneration %s',
    async (_name, lastEvent, serverText, shown, expectedToasts) => {
      const note = await openNote()
      const toasts = watchToasts()
      await typeAtEnd(note.editor, ' well')
      const onStreamTriggerConsumed = vi.fn()
      note.page.rerender(view(note, { streamTrigger: 'manual', onStreamTriggerConsumed }))
      await streamSections(note, 'Half')
      await screen.findByText('Half')
      // The trigger is reported as consumed once, so that the parent can clear it and a later
      // render starts no second run. The id marks the note as regenerating and must be null again
      // at the end, also after a break.
      expect([sessionOf('s1')!.ui.regenerating_doc_id, onStreamTriggerConsumed.mock.calls.length]).toEqual([
        note.documentId,
        1,
      ])

      // A stream that just closes doesn't tell how the run ended, so the stored note decides: its
      // new text is shown without a toast, and the old text with one.
      if (serverText) note.server.json = textDocument(serverText)
      if (lastEvent) note.emit(lastEvent)
      else note.server.runs[0]!.close()
      expect((await editableEditor(note)).state.doc.textContent).toBe(shown)
      expect([toasts, sessionOf('s1')!.ui.regenerating_doc_id]).toEqual([expectedToasts, null])
      // What is shown must also be what is stored, including " well", which was typed just before
      // the regeneration.
      expect(JSON.stringify(note.server.json)).toContain(shown)
    },
  )
})
