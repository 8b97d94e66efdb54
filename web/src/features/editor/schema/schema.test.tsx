/*
 * Sends clinical notes through the editor's forms and back: sections, editor JSON, HTML and
 * markdown. Tests that need a live editor mount one with openEditor and read the result from its
 * instance, while fromHtml parses bare HTML against the note schema without any editor. The sample
 * sections serve as the common input for the round trips, and hand-written HTML or JSON covers
 * malformed values and markdown symbols. The last test compares converted sample sections with a
 * JSON file on disk.
 */
import { screen } from '@testing-library/react'
import type { JSONContent } from '@tiptap/core'
import { DOMParser } from '@tiptap/pm/model'
import { expect, it } from 'vitest'
import { everyKindSections } from '@services/sample/every-kind-note.ts'
import { noteSections } from '@services/sample/note-sections.ts'
import { documentToSections, sectionsToDocument, sectionToBlock } from '@/features/note/sections'
import { buildNoteEditorExtensions, noteSchema } from '..'
import { sectionOf } from '../blocks/blocks.testing'
import { openEditor } from '../editor.testing'
import { parseInertHtml } from '../interchange/sanitize-html'

const fromHtml = (html: string) => DOMParser.fromSchema(noteSchema()).parse(parseInertHtml(html))
/**
 * Going through JSON text drops undefined values and detaches the copy from the editor's own
 * objects.
 */
const stored = (json: JSONContent) => JSON.parse(JSON.stringify(json)) as JSONContent

it('has each extension once, and can leave out the marker of uncoded terms', () => {
  const [marked, unmarked] = [true, false].map((highlightNotCodified) =>
    buildNoteEditorExtensions({ highlightNotCodified }).map(({ name }) => name),
  )
  // Lists a name at its second occurrence, where indexOf still finds the first: ['a', 'b', 'a']
  // would give ['a'].
  expect(marked!.filter((name, index) => marked!.indexOf(name) !== index)).toEqual([])
  expect(marked!.filter((name) => !unmarked!.includes(name))).toEqual(['notCodifiedMarker'])
})

it('round-trips every kind through the editor, and reopens a saved note unchanged', async () => {
  const first = await openEditor(sectionsToDocument({ sections: everyKindSections }).content!)
  const saved = stored(first.instance.getJSON())
  // The readers add a table's built-in headers
  const withoutHeaders = everyKindSections.map((section) => {
    // The rest pattern leaves headers out of the copy, and a payload that has none stays as it is.
    const { headers: _headers, ...payload } = section.payload as Record<string, unknown>
    return { ...section, payload }
  })
  // toMatchObject accepts extra keys in the saved sections, so the added headers don't fail it,
  // but the number and order of sections must agree.
  expect(documentToSections(saved)).toMatchObject(withoutHeaders)

  // The first opening may fill in defaults. Opening its result again must add nothing more.
  const second = await openEditor(saved.content!)
  expect(stored(second.instance.getJSON())).toEqual(saved)
  expect(second.instance.getMarkdown()).toBe(first.instance.getMarkdown())
})

it('round-trips every node and its attributes through HTML, as the clipboard does', async () => {
  const { editor } = await openEditor(sectionsToDocument({ sections: everyKindSections }).content!)
  // Both sides are built by the same schema, so default attributes are filled in on both and only
  // real differences remain.
  expect(fromHtml(editor.getHTML()).toJSON()).toEqual(noteSchema().nodeFromJSON(editor.getJSON()).toJSON())
})

// A value of the wrong form falls back to the attribute's default instead of failing: "TRUE"
// doesn't count as true, "{" is no JSON, and 5 is no list of columns. Sound values beside them,
// such as the order 3, are still read.
it.each([
  [
    '<section class="scribe-section" data-edited="TRUE" data-order="3"><p></p></section>',
    { kind: 'NARRATIVE', order: 3, statusState: 'pending', editedByUser: false },
  ],
  ['<div class="follow-up" data-hidden-fields="[1]"></div>', { hiddenFields: {} }],
  [
    '<div class="medication-table" data-column-widths="{" data-columns="5"></div>',
    { columnWidths: {}, columns: [] },
  ],
  [
    '<div class="lab-result-row" data-vitalId="v" data-pending-conflict="[]" data-trend="{}"></div>',
    { vitalId: 'v', pendingConflict: null, trend: [] },
  ],
])('reads %s', (html, expected) => {
  // The parser returns a whole document, so the element under test is its first child.
  const { attrs } = fromHtml(html).firstChild!
  expect(Object.fromEntries(Object.keys(expected).map((name) => [name, attrs[name]]))).toEqual(expected)
})

it('shows a stored table whose values have the wrong types', async () => {
  const row = {
    type: 'labResultRow',
    attrs: { test_name: { text: 'CRP' }, value: 14, customFields: 'x', trend: 3 },
  }
  // Neither the number in place of the columns nor the object in place of their order may keep the
  // row from showing.
  await openEditor([{ type: 'labResultTable', attrs: { columns: 7, columnOrder: {} }, content: [row] }])
  expect(screen.getByDisplayValue('text: CRP')).toBeTruthy()
  expect(screen.getByDisplayValue('14')).toBeTruthy()
})

it('writes markdown that keeps every symbol and every cell', async () => {
  const { editor, instance } = await openEditor([sectionOf('NARRATIVE', {})])
  const table =
    '<table><tr><td colspan="2"><p>a|b</p><p><b>c</b></p></td></tr><tr><td>1</td><td>2</td></tr></table>'
  instance.setJSON(
    fromHtml(`<p>SpO2 &lt;92% &amp; Hb &lt;lower limit&gt;, ~5~</p>${table}`).toJSON() as JSONContent,
  )
  const markdown = instance.getMarkdown()
  // "<9" can't open a tag and "& " can't begin an entity, so neither gets a backslash. The pattern
  // stops before "<lower limit>", which does look like a tag and is checked by reading the
  // markdown back below.
  expect(markdown).toMatch(/^SpO2 <92% & Hb/)
  // A sign is escaped only where it would be read as markup
  const line = (text: string) => {
    instance.setJSON(fromHtml(text).toJSON() as JSONContent)
    return instance.getMarkdown()
  }
  // "- Rest" would become a list item and is escaped, also after a line break, while "-2.50 DS"
  // has no space after its minus and stays.
  expect(
    ['>3 weeks', '-2.50 DS', 'A 1*BD, B 2*OD', 'Myopia<br>-2.50 DS', '- Rest', 'a<br>- b'].map(line),
  ).toEqual(['>3 weeks', '-2.50 DS', 'A 1*BD, B 2*OD', 'Myopia  \n-2.50 DS', '\\- Rest', 'a  \n\\- b'])
  instance.setMarkdown(line('a<br>- b'))
  expect(editor.getText()).toBe('a\n- b')
  // The merged cell's two paragraphs share the first slot, its second slot is blank, and the pipe
  // inside the text is escaped so that it doesn't end the cell.
  expect(markdown).toContain('| a\\|b **c** |  |\n| --- | --- |\n| 1 | 2 |')
  instance.setMarkdown(markdown)
  expect(editor.state.doc.firstChild!.textContent).toBe('SpO2 <92% & Hb <lower limit>, ~5~')
})

// After a change of the sample note, run this file with --update
it('matches the blocks that the stand-in stores for past sessions', async () => {
  // Each block gets a line of its own, so a changed section shows up as one changed line in the
  // snapshot.
  const lines = noteSections.map((section) => JSON.stringify(sectionToBlock(section)))
  await expect(`[\n${lines.join(',\n')}\n]\n`).toMatchFileSnapshot(
    '../../../../../dev/services/sample/note-blocks.json',
  )
})
