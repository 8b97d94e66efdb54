/*
 * Runs the section blocks in an editor, drives them with DOM events and editor commands, and
 * compares the document that results. The cases cover the title, keys pressed beside a section,
 * deletion, pasting, the header menus and the read-only view. Most compare an `outline`, in which
 * an empty string is a blank line at the top level.
 */
import { act, cleanup, fireEvent, screen, waitFor } from '@testing-library/react'
import type { Editor } from '@tiptap/core'
import { GapCursor } from '@tiptap/pm/gapcursor'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { renderPage } from '@/core/stand-ins.testing'
import { buildNoteEditorExtensions, SectionSelectionContext, TiptapWysiwygEditor } from '../..'
import { clickInto, openEditor } from '../../editor.testing'
import { sectionOf } from '../blocks.testing'

/**
 * Shared by several tests, so they spread it to vary it and do not change it. The offsets below
 * rely on its texts, "Plan" and "Rest", being four letters long.
 */
const plan = sectionOf('NARRATIVE', { markdown: 'Rest' })
plan.attrs!.displayName = 'Plan'

/** The top level, a section as "title: its blocks". */
const outline = (editor: Editor) =>
  editor.state.doc.children.map((node) =>
    node.isTextblock
      ? node.textContent
      : `${String(node.attrs.displayName)}: ${node.children.map((child) => child.textContent).join('|')}`,
  )

/**
 * Takes the first title in the document, which must not be empty, as the offsets count inside its
 * text node. `fireEvent` only sends the event, so a change in the outline comes from the key
 * handler and not from the browser.
 */
function pressInTitle(key: string, start: number, end = start) {
  const title = document.querySelector<HTMLElement>('[data-section-title]')!
  document.getSelection()!.setBaseAndExtent(title.firstChild!, start, title.firstChild!, end)
  return act(async () => void fireEvent.keyDown(title, { key }))
}

describe('the title', () => {
  // Each row has the start and end of the selection and the expected outline. At 0 a blank line
  // appears above; at 2 the title is split; at 4, or with the whole title selected, the title
  // stays and a blank first line is added.
  it.each([
    [0, 0, ['', 'Plan: Rest', '']],
    [2, 2, ['Pl: an|Rest', '']],
    [4, 4, ['Plan: |Rest', '']],
    [0, 4, ['Plan: |Rest', '']],
  ])('handles Enter at %i to %i', async (start, end, expected) => {
    const { editor } = await openEditor([plan])
    await pressInTitle('Enter', start, end)
    expect(outline(editor)).toEqual(expected)
  })

  it('removes the blank lines beside it, and nothing else', async () => {
    const { editor } = await openEditor([
      { type: 'paragraph' },
      { ...plan, content: [{ type: 'paragraph' }, ...plan.content!] },
    ])
    // The first press of each key removes a blank line. The second finds none and must leave the
    // section and its text alone.
    for (const [key, offset] of [
      ['Backspace', 0],
      ['Backspace', 0],
      ['Delete', 4],
      ['Delete', 4],
    ] as const)
      await pressInTitle(key, offset)
    expect(outline(editor)).toEqual(['Plan: Rest', ''])
  })

  it('shows an undone change while it still has the focus', async () => {
    const { editor } = await openEditor([plan])
    await clickInto(editor)
    const title = document.querySelector<HTMLElement>('[data-section-title]')!
    // Makes the heading focusable even if the test DOM does not count `contenteditable` for that.
    title.tabIndex = 0
    await act(async () => {
      title.focus()
      // The text has to change before the event, because `rename` reads it from the element.
      title.textContent = 'Plan B'
      fireEvent.input(title)
    })
    expect([document.activeElement, outline(editor)[0]]).toEqual([title, 'Plan B: Rest'])
    await act(async () => void editor.commands.undo())
    // The title still has the focus, but the document now says "Plan" too, so `showTitle` no
    // longer takes the prop for an earlier title.
    expect(title.textContent).toBe('Plan')
  })
})

// The caret -1 stands for the blank last line, 1 for the blank first one. The last line stays on
// Backspace, while Delete removes the first, and the letter then lands below the section.
it.each([
  ['Backspace', -1, ['', 'VITAL_TABLE: ', 'x']],
  ['Delete', 1, ['VITAL_TABLE: ', 'x']],
])('does not let a typed letter replace a section after %s beside it', async (key, caret, expected) => {
  const { editor } = await openEditor([{ type: 'paragraph' }, sectionOf('VITAL_TABLE', {})])
  await act(async () => {
    editor.commands.setTextSelection(caret < 0 ? editor.state.doc.content.size - 1 : caret)
    fireEvent.keyDown(editor.view.dom, { key })
    // The key event types nothing by itself, so the letter is inserted at whatever selection the
    // key left behind.
    editor.view.dispatch(editor.state.tr.insertText('x'))
  })
  expect(outline(editor)).toEqual(expected)
})

it.each(['Backspace', 'Delete'])('deletes no section when %s is pressed twice between two', async (key) => {
  const { editor } = await openEditor([sectionOf('VITAL_TABLE', {}), sectionOf('MEDICATION_TABLE', {})])
  const { doc, tr } = editor.state
  // The size of the first section is also the position between the two, where no text line can
  // hold a caret.
  editor.view.dispatch(tr.setSelection(new GapCursor(doc.resolve(doc.child(0).nodeSize))))
  // Twice, because a first press that merely selected a section would let the second one delete
  // it.
  for (let press = 0; press < 2; press++)
    await act(async () => void fireEvent.keyDown(editor.view.dom, { key }))
  expect(outline(editor)).toEqual(['VITAL_TABLE: ', 'MEDICATION_TABLE: ', ''])
})

it('deletes a section only after confirmation', async () => {
  const { editor, onChange } = await openEditor([plan])
  // Both answers are given in the same editor, so the single `onChange` call at the end also shows
  // that cancelling changed nothing.
  for (const [answer, expected] of [
    ['Cancel', ['Plan: Rest', '']],
    ['Delete', ['']],
  ] as const) {
    fireEvent.click(screen.getByRole('button', { name: 'Delete section' }))
    fireEvent.click(await screen.findByRole('button', { name: answer }))
    expect(outline(editor)).toEqual(expected)
  }
  expect(onChange).toHaveBeenCalledOnce()
})

it('lifts a section that is pasted inside another, under a key of its own', async () => {
  const { editor } = await openEditor([plan, sectionOf('VITAL_TABLE', {})])
  // Drops the blank last line, so that only the two sections are pasted.
  const html = editor.getHTML().replace(/<p><\/p>$/, '')
  // Position 6 is the end of "Rest": the section opens at 0, its paragraph at 1, and the text runs
  // from 2 to 6.
  await act(async () => void editor.chain().setTextSelection(6).run())
  // The attribute tells ProseMirror that the slice is closed at both ends, so the sections arrive
  // whole.
  await act(
    async () => void editor.view.pasteHTML(html.replace('<section', '<section data-pm-slice="0 0 []"')),
  )
  const sections = editor.state.doc.children.slice(0, -1)
  expect(sections.map(({ attrs }): unknown => attrs.kind)).toEqual([
    'NARRATIVE',
    'NARRATIVE',
    'VITAL_TABLE',
    'VITAL_TABLE',
  ])
  // Four different keys mean that neither copy shares one with its original. The next check is
  // that the copied section's table took over the new key as well.
  expect(new Set(sections.map(({ attrs }): unknown => attrs.sectionKey)).size).toBe(4)
  expect(sections[2]!.firstChild!.attrs.sectionKey).toBe(sections[2]!.attrs.sectionKey)
})

it('leaves a line in its section when several sections are pasted at its start', async () => {
  const { editor } = await openEditor([plan, plan, sectionOf('NARRATIVE', { markdown: 'Gargle' })])
  const { doc } = editor.state
  // Starts in the text of the first section and ends after "Rest" in the second, as a selection
  // dragged across both would. The slice is therefore open at both ends.
  const copied = editor.view.serializeForClipboard(doc.slice(2, doc.child(0).nodeSize + 6)).dom.innerHTML
  await act(async () => {
    editor.commands.setTextSelection(editor.$nodes('paragraph')![2]!.from)
    editor.view.pasteHTML(copied)
    // Marks where the caret ends up after the paste: behind the last pasted text.
    editor.commands.insertContent('!')
  })
  // Skips the two original sections. "Gargle" must still be in its own section, with both copies
  // below it.
  expect(outline(editor).slice(2)).toEqual(['NARRATIVE: Gargle', 'Plan: Rest', 'Plan: Rest!', ''])
})

it('shows a hidden column again, and resolves all conflicts at once', async () => {
  const labs = sectionOf('LAB_RESULTS', {
    rows: [{ test_name: 'CRP', value: '5', unit: 'mg/L', out_of_range: 'Normal' }],
  })
  // Puts the conflict on the first row of the section's table.
  labs.content![0]!.content![0]!.attrs!.pendingConflict = { value: '7', unit: 'mg/dL' }
  const { editor, instance } = await openEditor([sectionOf('MEDICATION_TABLE', {}), labs])
  fireEvent.click(screen.getAllByRole('button', { name: 'Add column' })[0]!)
  // Matches only the beginning, since the entry also carries the column's kind as a note.
  fireEvent.click(screen.getByRole('menuitem', { name: /^Route/ }))
  expect(instance.getMarkdown()).toContain('| Instructions | Route |')

  fireEvent.click(screen.getByRole('button', { name: 'Resolve 1 conflict' }))
  fireEvent.click(screen.getByRole('menuitem', { name: 'Replace with new values for all' }))
  // The new value and unit take over, the old reading moves to `trend`, and the "Normal" that
  // belonged to it is cleared.
  expect(editor.state.doc.child(1).child(0).child(0).attrs).toMatchObject({
    value: '7',
    unit: 'mg/dL',
    out_of_range: '',
    pendingConflict: null,
    trend: [{ value: '5', unit: 'mg/L', date: '' }],
  })
})

it('hides only the empty sections of a read-only note, and lets the others be selected', async () => {
  onTestFinished(cleanup)
  const toggle = vi.fn()
  // The first three get no content, yet only the narrative and the medication table are expected
  // to disappear.
  const content = [
    sectionOf('NARRATIVE', {}),
    sectionOf('MEDICATION_TABLE', {}),
    sectionOf('VITAL_TABLE', {}),
    sectionOf('TABLE', { rows: [{ day: 'Monday' }] }),
  ]
  renderPage(
    <SectionSelectionContext value={{ selectedKeys: new Set(['TABLE']), toggle }}>
      <TiptapWysiwygEditor
        editable={false}
        initialJSON={{ type: 'doc', content }}
        customExtensions={buildNoteEditorExtensions()}
        onChange={() => {}}
      />
    </SectionSelectionContext>,
  )
  await waitFor(() =>
    expect(screen.getAllByRole('heading').map(({ textContent }) => textContent)).toEqual([
      'VITAL_TABLE',
      'TABLE',
    ]),
  )
  // The box is checked because the context lists this key. The click reports the key to `toggle`
  // and nothing more.
  fireEvent.click(screen.getByRole('checkbox', { name: 'Select TABLE', checked: true }))
  expect(toggle).toHaveBeenCalledExactlyOnceWith('TABLE')
})
