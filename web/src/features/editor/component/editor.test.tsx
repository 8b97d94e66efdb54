/*
 * Exercises the editor in a rendered page: which changes are reported, when leaving counts as a
 * blur, what the clipboard and drops do to a note, and how typing is turned into lists, marks and
 * links. `openEditor` mounts a note and returns the editor with its spies; a test then sends DOM
 * events or commands, usually inside `act`, and compares text, markdown or node counts. Numeric
 * positions count ProseMirror's opening and closing tokens, so they depend on how the note is
 * nested. Patches to the clock, the navigator or a prototype are undone again, since the tests
 * share one page.
 */
import { act, cleanup, fireEvent, screen, waitFor } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { AllSelection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { sleep } from '@common/sleep.ts'
import { renderPage } from '@/core/stand-ins.testing'
import { buildLineItemList } from '@/features/note/sections'
import { TiptapWysiwygEditor, userEdit } from '..'
import { sectionOf } from '../blocks/blocks.testing'
import { clickInto, leave, openEditor, typeAtEnd } from '../editor.testing'
import { scrollOnlyPastEdge } from './press-scroll'

const narrative = sectionOf('NARRATIVE', { markdown: 'Rest' })

/**
 * Imitates ProseMirror's handling of a typed character: the plugins are offered it first, so that
 * input rules can run, and it is inserted plainly only if none of them takes it. Dispatching
 * `insertText` alone would bypass those rules.
 */
function typeLetter(view: EditorView, letter: string, at = view.state.selection.from): void {
  const insert = () => view.state.tr.insertText(letter, at)
  if (!view.someProp('handleTextInput', (handle) => handle(view, at, at, letter, insert)))
    view.dispatch(insert())
}

describe('change reports', () => {
  it('fire for typing, but not for a click', async () => {
    const { editor, onChange, onBlur } = await openEditor([narrative, sectionOf('IP_ADMISSION', {})])
    await clickInto(editor)
    // Moves the caret without changing the document, which must neither be reported nor leave an
    // undo step.
    await act(async () => void editor.commands.setTextSelection(editor.state.doc.content.size - 10))
    expect([onChange.mock.calls.length, editor.can().undo()]).toEqual([0, false])
    await typeAtEnd(editor, 'x')
    await leave(editor)
    // Checked after leaving, so that a second report caused by the blur itself would fail here
    // too.
    expect(onChange).toHaveBeenCalledOnce()
    expect(onBlur).toHaveBeenCalled()
  })

  // The columns are whether the note is editable, the value of the `userEdit` mark, and the
  // expected number of reports. The first row changes the document and still expects 0, so it
  // relies on the editor having no focus: `onUpdate` would otherwise take the change for the
  // doctor's. In the last row `onUpdate` returns before it looks at the mark.
  it.each([
    ['a change by the program', true, false, 0],
    ['a change marked as the doctor’s', true, true, 1],
    ['a marked change of a read-only note', false, true, 0],
  ])('for %s', async (_name, editable, isMarked, count) => {
    const { editor, onChange } = await openEditor([narrative], { editable })
    await act(async () =>
      editor.view.dispatch(editor.state.tr.insertText('x', 2).setMeta(userEdit, isMarked)),
    )
    expect(onChange).toHaveBeenCalledTimes(count)
  })

  it('fire for a toolbar command while the editor has no focus', async () => {
    const { onChange } = await openEditor([narrative])
    fireEvent.click(screen.getByRole('button', { name: 'Bullet List' }))
    expect(onChange).toHaveBeenCalledOnce()
  })
})

it('undoes a deleted row while the focus is on the page, but not from another field or while hidden', async () => {
  const rows = [{ drug_name: 'Ambroxol' }, { drug_name: 'Aspirin' }]
  const { editor, onChange } = await openEditor([sectionOf('MEDICATION_TABLE', { rows })])
  const press = (target: Element) =>
    act(async () => void fireEvent.keyDown(target, { key: 'z', ctrlKey: true }))
  await userEvent.click(screen.getAllByRole('button', { name: 'Delete row' })[0]!)
  const field = document.body.appendChild(document.createElement('input'))
  // The `focusin` ends the deletion's standing as the latest action, so Ctrl+Z in this field
  // belongs to the field and `undoFromPage` ignores it.
  act(() => field.focus())
  await press(field)
  // Sends the `beforeinput` event with which a browser announces its own undo. The history plugin
  // acts on such an event, so the container's capturing listener has to stop it before it gets
  // there.
  const undoNatively = () => {
    const event = { inputType: 'historyUndo', bubbles: true, cancelable: true }
    return act(async () => void editor.view.dom.dispatchEvent(new InputEvent('beforeinput', event)))
  }
  await undoNatively()
  // With no text field focused any more, invisibility is the one reason left to refuse the next
  // native undo.
  act(() => field.blur())
  // As after a change to another tab
  const hiding = vi.spyOn(Element.prototype, 'checkVisibility').mockReturnValue(false)
  await undoNatively()
  hiding.mockRestore()
  // One row means that all three attempts were refused: the key in the field, the native undo
  // beside it, and the native undo in a hidden note.
  expect(editor.$nodes('medicationRow')).toHaveLength(1)
  // Until the change no longer counts as part of the click
  await sleep(150)
  // The wait is longer than the 100 ms in which changes after a press count as the doctor's, so
  // the report expected below has to come from the undo. Clearing drops the report of the deletion
  // itself.
  onChange.mockClear()
  await press(document.body)
  expect(editor.$nodes('medicationRow')).toHaveLength(2)
  expect(onChange).toHaveBeenCalled()
  field.remove()
})

const openTableOfOneCell = () => {
  const row = { type: 'tableRow', content: [{ type: 'tableCell', content: [{ type: 'paragraph' }] }] }
  return openEditor([{ type: 'table', content: [row] }])
}

// The letter is inserted at the caret, so the result `['', 'x']` shows that the caret moved out of
// the old cell into the added one, for a row and a column alike.
it.each(['Add row', 'Add column'])('types into the new cells after "%s"', async (name) => {
  const { editor } = await openTableOfOneCell()
  await clickInto(editor)
  fireEvent.mouseOver(editor.view.dom.querySelector('td')!)
  await act(async () => void fireEvent.mouseDown(screen.getByTitle(name)))
  await act(async () => void editor.commands.insertContent('x'))
  expect(editor.$nodes('tableCell')!.map(({ textContent }) => textContent)).toEqual(['', 'x'])
})

it('hides the buttons around a table on a key, since they would cover a row that Tab adds', async () => {
  const { editor } = await openTableOfOneCell()
  await clickInto(editor)
  fireEvent.mouseOver(editor.view.dom.querySelector('td')!)
  // Proves that the button was there, so that its absence after Tab means it was hidden.
  expect(screen.queryByTitle('Add row')).not.toBeNull()
  fireEvent.keyDown(editor.view.dom, { key: 'Tab' })
  expect(screen.queryByTitle('Add row')).toBeNull()
})

it('shows no such buttons around a suggestion\'s table, since they would cover its "Accept"', async () => {
  const { editor } = await openTableOfOneCell()
  await clickInto(editor)
  const card = document.createElement('div')
  card.className = 'ask-ai-card'
  card.innerHTML = '<table><tbody><tr><td></td></tr></tbody></table>'
  // Placed beside the editable element, not inside it, so that ProseMirror doesn't read the card
  // as a change to the note, while a hover over it still bubbles through their common parent.
  editor.view.dom.parentElement!.append(card)
  fireEvent.mouseOver(card.querySelector('td')!)
  expect(screen.queryByTitle('Add row')).toBeNull()
})

it.each(['pointerup', 'pointercancel', 'blur'])(
  'reports a blur again after a toolbar press ends with %s',
  async (type) => {
    const { editor, onBlur } = await openEditor([narrative])
    await clickInto(editor)
    fireEvent.pointerDown(screen.getByRole('toolbar'))
    await leave(editor)
    expect(onBlur).not.toHaveBeenCalled()
    // Dispatched on the window itself, because `suppressBlurDuringPress` ignores a `blur` whose
    // target is an element: that is focus moving within the page, not the window losing it.
    window.dispatchEvent(new Event(type))
    // The end of the press only lifts the suppression and reports nothing, so the editor has to be
    // entered and left once more.
    await clickInto(editor)
    await leave(editor)
    expect(onBlur).toHaveBeenCalled()
  },
)

it('leaves the focus in a field outside when it starts', async () => {
  // `shouldAdvanceTime` lets the fake clock run along with the real one, so that waiting inside
  // `openEditor` can finish.
  vi.useFakeTimers({ shouldAdvanceTime: true })
  onTestFinished(() => void vi.useRealTimers())
  const field = document.body.appendChild(document.createElement('input'))
  field.focus()
  await openEditor([narrative])
  // Runs past the 50 ms of start-up, at whose end `dropFocus` is called. That blurs the active
  // element only if it lies inside the container, so this field has to keep the focus.
  await act(() => vi.advanceTimersByTimeAsync(100))
  expect(document.activeElement).toBe(field)
  field.remove()
})

it('does not start with a note of vitals selected, but selects it on request', async () => {
  const { editor } = await openEditor([sectionOf('VITAL_TABLE', { rows: [{ vital_name: 'Pulse' }] })])
  expect(editor.state.selection.empty).toBe(true)
  // This sets a selection without changing the document, which the plugin takes as a request. An
  // `AllSelection` that arises in another way is replaced by the last text position, if there is
  // one.
  await act(async () => void editor.commands.selectAll())
  expect(editor.state.selection).toBeInstanceOf(AllSelection)
  // End goes through the plugin's `handleKeyDown`, which looks backwards from the end of the
  // document for a place for the caret.
  fireEvent.keyDown(editor.view.dom, { key: 'End' })
  expect(editor.state.selection.empty).toBe(true)
})

describe('JSON that the schema cannot read', () => {
  const unknown = [{ type: 'chart' }]

  it('falls back to the markdown', async () => {
    const { instance } = await openEditor(unknown, { initialValue: 'Rest' })
    expect(instance.getMarkdown()).toBe('Rest')
    // Falling back is a matter of opening only. Later on `setJSON` has no markdown to turn to, so
    // it throws.
    expect(() => instance.setJSON({ type: 'doc', content: unknown })).toThrow(/schema/)
  })

  it('opens no editor without it', async () => {
    onTestFinished(cleanup)
    renderPage(<TiptapWysiwygEditor initialJSON={{ type: 'doc', content: unknown }} onChange={() => {}} />)
    await screen.findByText('Failed to load document')
    expect(screen.queryByRole('textbox')).toBeNull()
  })
})

describe('the clipboard', () => {
  it('copies words without their section’s title and underlining', async () => {
    const { editor } = await openEditor([sectionOf('NARRATIVE', { markdown: 'If <u>SpO2</u> <92% admit' })])
    // The text starts at 2, after the opening tokens of section and paragraph, and `If ` takes
    // three more, so 5 to 14 spans the nine characters of `SpO2 <92%`. With `true` the slice keeps
    // its parents, as a real copy does, which is how a title could slip in.
    expect(editor.view.serializeForClipboard(editor.state.doc.slice(5, 14, true)).text).toBe('SpO2 <92%')
  })

  it('copies lines that Windows programs keep apart', async () => {
    const agent = vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('Mozilla/5.0 (Windows NT 10.0)')
    onTestFinished(() => agent.mockRestore())
    const { editor } = await openEditor([
      sectionOf('NARRATIVE', { markdown: '- Amlodipine 5 mg\n- 10 days' }),
    ])
    const { text } = editor.view.serializeForClipboard(editor.state.doc.slice(0))
    // A program that ignores a bare line feed would run the two items together as `5 mg- 10 days`,
    // so the break has to be a carriage return plus line feed.
    expect(text).toContain('Amlodipine 5 mg\r\n- 10 days')
  })

  it('copies each of the selected cells of a table, and replaces no others with them', async () => {
    const markdown = '| Test | Value |\n| --- | --- |\n| K+ | 5.6 |'
    const { editor, instance } = await openEditor([sectionOf('NARRATIVE', { markdown })])
    // `pos` lies just inside a cell, whereas `setCellSelection` wants the position before it,
    // hence the minus 1. Header cells are another node type, so the two found here are `K+` and
    // `5.6`.
    const [anchorCell, headCell] = editor.$nodes('tableCell')!.map(({ pos }) => pos - 1)
    editor.commands.setCellSelection({ anchorCell: anchorCell!, headCell })
    const { dom, text } = editor.view.serializeForClipboard(editor.state.selection.content())
    expect(text).toContain('| K+ | 5.6 |')
    expect(dom.querySelectorAll('td, th')).toHaveLength(2)
    await act(async () => {
      editor.commands.setTextSelection(editor.$node('tableHeader')!.pos + 1)
      editor.view.pasteHTML(dom.innerHTML)
    })
    // The caret was in the first header cell. The pattern asks for order alone, with `s` letting
    // the dots cross line ends: the pasted pair comes first and both header texts are still there.
    expect(instance.getMarkdown()).toMatch(/K\+.*5\.6.*Test.*Value/s)
  })

  const pastedRow = '<table><tr><td>5.6</td><td>mmol/L</td></tr></table>'

  it.each([pastedRow, '<hr>', `<blockquote>${pastedRow}</blockquote>`])(
    'leaves the caret below a pasted %s',
    async (html) => {
      const { editor } = await openEditor([
        narrative,
        sectionOf('DIAGNOSIS', { rows: [{ diagnosis: 'Asthma' }] }),
      ])
      await act(async () => {
        // `to` lies just past the paragraph, so `to - 1` is the end of its text.
        editor.commands.setTextSelection(editor.$node('paragraph')!.to - 1)
        editor.view.pasteHTML(html)
        editor.commands.insertContent('Repeat')
      })
      // The word inserted after the paste shows where the caret landed: it must be the last block
      // of the first section, neither in the pasted table nor in the diagnosis below.
      expect(editor.state.doc.firstChild!.lastChild!.textContent).toBe('Repeat')
    },
  )

  // The columns are the text of the cell that gets the caret, the pasted HTML and the expected
  // markdown. A lone cell joins the text at the caret, giving `Value5.6`. In the last row, 5.6 and
  // 138 come after the existing 140 and don't overwrite it. The ` mmol` typed afterwards marks the
  // caret, which has to follow the pasted values.
  it.each([
    ['Value', '<table><tr><td>5.6</td></tr></table>', /Value5\.6 mmol/],
    ['Value', pastedRow, /Value.*K\+.* mmol/s],
    ['', pastedRow, /Value.*K\+.*5\.6.*mmol\/L mmol/s],
    ['', '<table><tr><td>5.6</td></tr><tr><td>138</td></tr></table>', /140.*5\.6.*138.* mmol/s],
  ])('replaces no value when cells are pasted into "%s"', async (cell, html, expected) => {
    const markdown = '| Test | Value |\n| --- | --- |\n| K+ |  |\n| Na+ | 140 |'
    const { editor, instance } = await openEditor([sectionOf('NARRATIVE', { markdown })])
    await act(async () => {
      editor.commands.setTextSelection(
        editor.$nodes('paragraph')!.find((node) => node.textContent === cell)!.to - 1,
      )
      editor.view.pasteHTML(html)
      editor.view.dispatch(editor.state.tr.insertText(' mmol'))
    })
    expect(instance.getMarkdown()).toMatch(expected)
  })

  it('pastes a value that was copied from one cell beside that of another', async () => {
    const markdown = '| Test | Value |\n| --- | --- |\n| K+ | 5.6 |'
    const { editor } = await openEditor([sectionOf('NARRATIVE', { markdown })])
    // The first two paragraphs belong to the header row, so skipping them leaves `K+` and `5.6`.
    const [test, value] = editor.$nodes('paragraph')!.slice(2)
    // Takes the text of one cell with its parents, as copying inside a cell does. The paste must
    // then use the text and not add the cell around it.
    const copied = editor.view.serializeForClipboard(editor.state.doc.slice(value!.from, value!.to - 1, true))
    await act(async () => {
      editor.commands.setTextSelection(test!.to - 1)
      editor.view.pasteHTML(copied.dom.innerHTML)
    })
    expect(editor.$nodes('tableCell')!.map(({ textContent }) => textContent)).toEqual(['K+5.6', '5.6'])
  })

  // In the second row the length is 12 + 5 + 4 = 21: both texts, plus the four tokens that close
  // the first paragraph and item and open the next. The dropped word is selected after the drop,
  // so typing `No ` replaces `Gargle` and gives `No Rest`. In both rows `Rest` has to survive
  // whole.
  it.each([
    ['a word', 'Gargle'.length, 'No Rest'],
    ['part of a list', 'Gargle daily'.length + 'Steam'.length + 4, 'SteamRestNo '],
  ])('keeps the line at whose start %s is dropped', async (_name, length, expected) => {
    const markdown = 'Rest\n\n- Gargle daily\n- Steam'
    const { editor } = await openEditor([sectionOf('NARRATIVE', { markdown })])
    const { view } = editor
    const [line, item] = editor.$nodes('paragraph')!
    // The synthetic drop carries no coordinates, so the landing point is given directly: the start
    // of `Rest`.
    vi.spyOn(view, 'posAtCoords').mockReturnValue({ pos: line!.from, inside: line!.from, affinity: 1 })
    const drop = Object.assign(new Event('drop', { bubbles: true }), { dataTransfer: new DataTransfer() })
    await act(async () => {
      editor.commands.setTextSelection({ from: item!.from, to: item!.from + length })
      // ProseMirror reads `dragging` when something is dropped, and `move` makes it remove the
      // source as well.
      view.dragging = { slice: editor.state.selection.content(), move: true }
      view.dom.dispatchEvent(drop)
      view.dispatch(editor.state.tr.insertText('No '))
    })
    expect(editor.$nodes('paragraph')!.map(({ textContent }) => textContent)).toContain(expected)
  })

  it('leaves the caret where a table was deleted', async () => {
    const { editor } = await openEditor([
      sectionOf('NARRATIVE', { markdown: '| K+ |\n| --- |\n| 5.6 |' }),
      sectionOf('DIAGNOSIS', { rows: [{ diagnosis: 'Asthma' }] }),
    ])
    // From the header cell to the body cell is the whole of this one-column table, so Delete has
    // to remove the table and not just empty its cells.
    const [anchorCell, headCell] = ['tableHeader', 'tableCell'].map((type) => editor.$node(type)!.pos - 1)
    await act(async () => void editor.commands.setCellSelection({ anchorCell: anchorCell!, headCell }))
    fireEvent.keyDown(editor.view.dom, { key: 'Delete' })
    await act(async () => void editor.commands.insertContent('Normal'))
    expect(editor.state.doc.firstChild!.textContent).toBe('Normal')
  })

  // A copy that starts in a key takes that key along. One that starts in a value begins with
  // `Mild`, without `Severity`, but still has the next pair in full.
  it.each([
    ['lineItemAttrKey', 'Severity: Mild; Since: 2019'],
    ['lineItemAttrValue', 'Mild; Since: 2019'],
  ])("copies each of a line item's details once, from inside a %s", async (start, text) => {
    const details = Object.entries({ Severity: 'Mild', Since: '2019' })
    const { editor } = await openEditor([buildLineItemList('diagnosis', [{ name: 'Asthma', details }])])
    const last = editor.$nodes('lineItemAttrValue')!.at(-1)!
    const slice = editor.state.doc.slice(editor.$node(start)!.pos, last.pos + last.textContent.length, true)
    expect(editor.view.serializeForClipboard(slice).text).toBe(text)
  })

  it('copies HTML that reads in full elsewhere, and gives back the same note', async () => {
    const note = [
      sectionOf('VITAL_TABLE', { rows: [{ vital_name: 'Pulse', value: '72', unit: 'bpm' }] }),
      sectionOf('MEDICATION_TABLE', { rows: [{ drug_name: 'Ambroxol', frequency: '1-0-1' }] }),
      sectionOf('KEY_VALUE', { items: [{ key: 'Diet', value: 'Low salt' }] }),
    ]
    const { editor, instance } = await openEditor(note)
    const { dom } = editor.view.serializeForClipboard(
      editor.state.doc.slice(0, editor.state.doc.content.size),
    )
    // Reads the text content only, so a title or value that the HTML carried merely in an
    // attribute would fail.
    for (const text of ['VITAL_TABLE', 'Pulse', '72', 'Ambroxol', '1-0-1', 'Diet', 'Low salt'])
      expect(dom.textContent).toContain(text)

    const markdown = instance.getMarkdown()
    await act(async () => {
      editor.commands.selectAll()
      editor.view.pasteHTML(dom.innerHTML)
    })
    expect(instance.getMarkdown()).toBe(markdown)
    // Equal markdown could also come from an ordinary table, so the count confirms that the
    // medication came back as its own kind of row, and once.
    expect(editor.$nodes('medicationRow')).toHaveLength(1)
  })

  it.each(['paste', 'drop'])('moves an entry into a line with its details, by %s', async (type) => {
    const { editor, instance } = await openEditor([
      sectionOf('DIAGNOSIS', { rows: [{ diagnosis: 'Asthma', since: '2019' }] }),
      sectionOf('NARRATIVE', { markdown: 'Known . Rest' }),
    ])
    const { view, state } = editor
    const [name, value] = [editor.$node('lineItemName')!, editor.$node('lineItemAttrValue')!]
    const { dom, text } = view.serializeForClipboard(state.doc.slice(name.from, value.to - 1, true))
    const data = new DataTransfer()
    data.setData('text/html', dom.innerHTML)
    data.setData('text/plain', text)
    // Six characters in, just before the full stop, so `Known .` has to become `Known **Asthma**
    // (Since: 2019).`
    const pos = editor.$node('paragraph')!.from + 'Known '.length
    vi.spyOn(view, 'posAtCoords').mockReturnValue({ pos, inside: pos, affinity: 1 })
    const event = Object.assign(new Event(type, { bubbles: true }), {
      clipboardData: data,
      dataTransfer: data,
    })
    await act(async () => {
      // A paste goes to the selection and a drop to the mocked coordinates, so both are set to the
      // same position.
      editor.commands.setTextSelection(pos)
      view.dom.dispatchEvent(event)
    })
    expect(instance.getMarkdown()).toContain('Known **Asthma** (Since: 2019). Rest')
  })

  it('pastes text from a dark page in the colour of the note', async () => {
    const { editor } = await openEditor([narrative])
    await act(
      async () => void editor.view.pasteHTML('<b style="color: white; font-family: Arial">Asthma</b>'),
    )
    expect(editor.view.dom.innerHTML).toContain('<strong>Asthma</strong>')
  })

  it('keeps the numbers of a pasted list that leaves some out', async () => {
    const { editor } = await openEditor([narrative])
    const html = '<ol><li value="36">Caries</li><li value="46">Missing</li><li value="47">Filled</li></ol>'
    await act(async () => void editor.view.pasteHTML(html))
    const lists = [...editor.view.dom.querySelectorAll('ol')]
    // A list node numbers on from its start, so a gap has to split it: 36 stands alone, while 46
    // and 47 follow each other and share a list.
    expect(lists.map(({ start, children }) => [start, children.length])).toEqual([
      [36, 1],
      [46, 2],
    ])
  })

  it('pastes a list between the words of a line as lines of its own', async () => {
    const { editor, instance } = await openEditor([
      { type: 'paragraph', content: [{ type: 'text', text: 'Rx:Rest' }] },
    ])
    await act(async () => {
      // Three characters and the paragraph's opening token make 4, the position between `Rx:` and
      // `Rest`.
      editor.commands.setTextSelection('Rx:'.length + 1)
      editor.view.pasteHTML('<ol start="36"><li>Caries</li><li>Missing</li></ol>')
    })
    expect(instance.getMarkdown().trim()).toBe('Rx:\n\n36. Caries\n37. Missing\n\nRest')
  })

  it('gives the first column of a spreadsheet as much room as the others', async () => {
    const { editor } = await openEditor([narrative])
    const html = '<table><col width="64" span="2"><tr><td>1000000</td><td>Platelets</td></tr></table>'
    await act(async () => void editor.view.pasteHTML(html))
    // The single `col` spans both columns, so a width taken from it would end up on the first one
    // alone.
    expect(editor.view.dom.querySelector('col')!.style.width).toBe('')
  })

  // The columns are the copied content, the expected text and, for some HTML, the plain text that
  // comes with it. Elements that look apart on the page may have no space between them: joined up,
  // `Warfarin 2` and `5 days` would read as `Warfarin 25 days`. Likewise a superscript becomes
  // `10^9`, since dropping it would leave 109.
  it.each([
    ['> 90% **now** ', '> 90% now Rest'],
    ['Hb <lower limit>\nnext ', 'Hb <lower limit>\nnextRest'],
    ['500 mg * 3 * 7 days ', '500 mg * 3 * 7 days Rest'],
    ['E. coli ', 'E. coli Rest'],
    ['<p>10<sup>9</sup></p>', '10^9Rest'],
    ['<td>Hb</td><td>12</td>', 'Hb¶12¶Rest'],
    ['<b>Warfarin 2</b><i>5 da</i>ys', 'Warfarin 2 5 daysRest', 'Warfarin 2\n5 days'],
    ['<x-cell>Warfarin 2</x-cell><x-cell>5 days</x-cell>', 'Warfarin 2 5 daysRest', 'Warfarin 2\n5 days'],
    ['<b>WBC 10<sup>9</sup></b><b>5 days</b>', 'WBC 10^9 5 daysRest', 'WBC 109\n5 days'],
    ['<h3>Plan</h3><b>Dolo 650</b> <i>3 days</i>', 'Plan¶Dolo 650 3 daysRest', 'Plan\nDolo 650 3 days'],
    ['<b style="position: absolute">K 4</b><b style="position: absolute">5 days</b>', 'K 4 5 daysRest'],
    ['<b>Warfarin 2</b><b style="float: right">5 days</b>', 'Warfarin 2 5 daysRest'],
    ['<p style="white-space: pre-wrap">Hb 12</p>\n<p>K 4</p>', 'Hb 12¶K 4Rest'],
    ['<p>K<b style="display: inline-block">4</b><b style="margin: 0 1em">3-5</b>.</p>', 'K 4 3-5.Rest'],
  ])('pastes %j without losing a symbol', async (text, result, plainText = '') => {
    const { editor } = await openEditor([narrative])
    const clipboardData = new DataTransfer()
    // Comes first because a row of plain text overwrites it on the next line.
    clipboardData.setData('text/plain', plainText)
    clipboardData.setData(text.startsWith('<') ? 'text/html' : 'text/plain', text)
    await act(async () => void editor.view.dom.dispatchEvent(new ClipboardEvent('paste', { clipboardData })))
    // `¶` stands for a block boundary and a line feed for a leaf such as a hard break, so that a
    // lost or added break shows in the comparison.
    expect(
      editor.state.doc.firstChild!.textBetween(0, editor.state.doc.firstChild!.content.size, '¶', '\n'),
    ).toBe(result)
  })
})

it('deletes one column of a table with merged cells, and the table with its last column', async () => {
  const cell = (colspan = 1) => ({ type: 'tableCell', attrs: { colspan }, content: [{ type: 'paragraph' }] })
  const rows = [[cell(), cell()], [cell(2)]].map((content) => ({ type: 'tableRow', content }))
  const { editor } = await openEditor([{ type: 'table', content: rows }])
  await clickInto(editor)
  const deleteColumn = async () => {
    fireEvent.mouseOver(editor.view.dom.querySelector('td')!)
    fireEvent.click(await screen.findByRole('button', { name: 'Delete column' }))
    // Waits for the old button to go, or the second round could find and click it again.
    await waitFor(() => expect(screen.queryByRole('button', { name: 'Delete column' })).toBeNull())
    return editor.view.dom.querySelectorAll('td').length
  }
  // The first row has two cells and the second a merged one. Removing a column narrows the merged
  // cell instead of deleting it, which leaves two; removing the last column takes the table along.
  expect([await deleteColumn(), await deleteColumn()]).toEqual([2, 0])
})

// The columns are the text in the line, the character typed after it and the whole text expected.
// Fractions, arrows, `(r)` and list markers after existing text stay as typed, and so do asterisks
// around numbers. Two conversions are wanted: the pair around `with food` becomes formatting and
// disappears, and three dots become an ellipsis.
it.each([
  ['500 mg * 3 ', '*', '500 mg * 3 *'],
  ['_ mg for ', '_', '_ mg for _'],
  ['take *with food', '*', 'take with food'],
  ['Tab A *5 days, Tab B 2', '*', 'Tab A *5 days, Tab B 2*'],
  ['+', ' ', '+ '],
  ['>', ' ', '> '],
  ['#', ' ', '# '],
  ['36.', ' ', '36. '],
  ['Pain (r', ')', 'Pain (r)'],
  ['<', '-', '<-'],
  ['1/2', ' ', '1/2 '],
  ['2 x ', '3', '2 x 3'],
  ['Rest..', '.', 'Rest…'],
])('after %j, typing %j changes no value', async (text, sign, result) => {
  const { editor } = await openEditor([{ type: 'paragraph', content: [{ type: 'text', text }] }])
  await act(async () => typeLetter(editor.view, sign, text.length + 1))
  expect(editor.getText()).toBe(result)
})

// Before `0.50` or `ve` a hyphen may be a minus, so the line stays a paragraph. Before `5 days
// rest` it is a bullet. An asterisk can't be a minus, so it makes a list even before `0.50`.
it.each([
  ['- 0.50 DS', ['paragraph', '- 0.50 DS']],
  ['- ve SLR', ['paragraph', '- ve SLR']],
  ['- ve: SLR', ['paragraph', '- ve: SLR']],
  ['- 5 days rest', ['bulletList', '5 days rest']],
  ['* 0.50 DS', ['bulletList', '0.50 DS']],
])('typing %j at the start of a line loses no minus', async (text, result) => {
  const { editor } = await openEditor([{ type: 'paragraph' }])
  await act(async () => {
    // Goes letter by letter because the first two characters, `- `, don't yet tell which case it
    // is; that depends on what follows.
    for (const letter of text) typeLetter(editor.view, letter)
  })
  const { type, textContent } = editor.state.doc.firstChild!
  expect([type.name, textContent]).toEqual(result)
})

it('keeps "- ve" in a cell', async () => {
  const { editor } = await openEditor([{ type: 'paragraph' }])
  await act(async () => {
    editor.commands.insertTable({ rows: 1, cols: 1, withHeaderRow: false })
    for (const letter of '- ve') typeLetter(editor.view, letter)
  })
  expect(editor.getText().trim()).toBe('- ve')
})

it('adds no minus to a numbered value where a bullet was before', async () => {
  const { editor } = await openEditor([{ type: 'paragraph' }])
  await act(async () => {
    for (const letter of '- ') typeLetter(editor.view, letter)
    // Removes the bullet that `- ` made. Nothing of that hyphen may come back when a decimal
    // number is typed at the start of the next list, whose own number isn't part of `getText`.
    editor.commands.clearContent()
    for (const letter of '1. 0.50 DS') typeLetter(editor.view, letter)
  })
  expect(editor.getText().trim()).toBe('0.50 DS')
})

it('shows the numbers of a list as they are typed', async () => {
  const { editor } = await openEditor([{ type: 'paragraph' }])
  await act(async () => {
    for (const line of ['3. Ptosis', '4. Diplopia', '6. Squint']) {
      if (!editor.isEmpty) editor.commands.splitListItem('listItem')
      for (const letter of line) typeLetter(editor.view, letter)
    }
  })
  // `4. ` is swallowed, since the item already has that number. `6. ` doesn't continue the list,
  // where 5 would be next, so the line leaves it and keeps its number as text, escaped so that
  // markdown doesn't read it as a list.
  expect(editor.storage.markdown!.getMarkdown()).toBe('3. Ptosis\n4. Diplopia\n\n6\\. Squint')
})

it('drops the bullets that are typed in a list, but no minus', async () => {
  const { editor } = await openEditor([{ type: 'paragraph' }])
  await act(async () => {
    for (const line of ['- Rest', '- Vertex normal', '- ve SLR', '- 2.5 mm ST']) {
      if (!editor.isEmpty) editor.commands.splitListItem('listItem')
      for (const letter of line) typeLetter(editor.view, letter)
    }
  })
  // The pattern picks the lines that aren't empty, so the blank ones between blocks don't matter.
  expect(editor.getText().match(/.+/g)).toEqual(['Rest', 'Vertex normal', '- ve SLR', '- 2.5 mm ST'])
})

it('numbers a list on when an item is removed from it with Backspace', async () => {
  const section = sectionOf('NARRATIVE', { markdown: '1. Rest\n2. Gargle' })
  const { editor } = await openEditor(section.content!)
  await act(async () => {
    // The length, 7, fits because the three opening tokens of list, item and paragraph take as
    // much room as `1. `. The caret is thus at the end of `Rest`.
    editor.commands.setTextSelection('1. Rest'.length)
    // Enter adds an empty item before `Gargle`. The Backspaces take it away again, after which the
    // list must still be one, numbered 1 and 2.
    for (const key of ['Enter', 'Backspace', 'Backspace', 'Backspace'])
      fireEvent.keyDown(editor.view.dom, { key })
  })
  expect(editor.storage.markdown!.getMarkdown().trim()).toBe('1. Rest\n2. Gargle')
})

it('keeps the numbers of the list below the one that is typed in', async () => {
  const lists = ['Ptosis', 'Squint'].flatMap(
    (sign) => sectionOf('NARRATIVE', { markdown: `1. ${sign}` }).content!,
  )
  const { editor } = await openEditor(lists)
  await act(async () => {
    // Position 3 is the start of `Ptosis`, after the opening tokens of list, item and paragraph.
    editor.commands.setTextSelection(3)
    editor.view.dispatch(editor.state.tr.insertText('Left '))
  })
  expect(editor.state.doc.child(1).textContent).toBe('Squint')
  // An undo brings both back
  await act(async () => {
    // The first list is now 17 long, 11 letters of `Left Ptosis` and 6 tokens, so the range ends
    // at 22. The text of the second list starts at 20, so `Sq` goes as well, and `L` and `uint`
    // are left in one list.
    editor.commands.setTextSelection({ from: 4, to: editor.state.doc.child(0).nodeSize + 5 })
    editor.commands.deleteSelection()
  })
  expect(editor.state.doc.child(0).textContent).toBe('Luint')
  await act(async () => void editor.commands.undo())
  expect(editor.state.doc.child(1).textContent).toBe('Squint')
})

it('links addresses, but not words without a space between them', async () => {
  const { editor, instance } = await openEditor([{ type: 'paragraph' }])
  for (const text of ['No fever.No ', 'cough: https://a.test ']) await typeAtEnd(editor, text)
  // `fever.No` has the shape of a host name but must stay text. The angle brackets are markdown
  // for a link whose text is its own address.
  expect(instance.getMarkdown().trim()).toBe('No fever.No cough: <https://a.test>')
})

it('gets its caret back from a press when the page has no selection', async () => {
  const { editor } = await openEditor([{ type: 'paragraph', content: [{ type: 'text', text: 'Cough' }] }])
  const { dom } = editor.view
  await clickInto(editor)
  // Takes away the page's selection but not the editor's own, the state in which the note has the
  // focus and ignores the keys.
  getSelection()!.removeAllRanges()
  // A press that leaves the editor's own selection where it is
  vi.spyOn(editor.view, 'posAtCoords').mockReturnValue(null)
  // Has to bubble, because `restoreCaret` listens on the container around this element and runs
  // after ProseMirror's own handler.
  dom.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }))
  expect(dom.contains(getSelection()!.anchorNode)).toBe(true)
})

it('does not scroll for a press that takes the focus from a table cell', async () => {
  const { editor } = await openEditor([sectionOf('MEDICATION_TABLE', { rows: [{ drug_name: 'Aspirin' }] })])
  const press = scrollOnlyPastEdge()
  const cell = screen.getByLabelText('Dosage')
  act(() => cell.focus())
  // Calls the handler while the cell still has the focus and blurs the cell afterwards, the order
  // in which a browser does it.
  press.handleDOMEvents.mousedown(editor.view, new MouseEvent('mousedown', { clientY: 100 }))
  act(() => cell.blur())
  await sleep(5)
  // `true` tells ProseMirror that scrolling has been dealt with, so it does none. Once the mouse
  // button is up, the answer must be `false` again, or later scrolling to the caret would fail.
  expect(press.handleScrollToSelection(editor.view)).toBe(true)
  fireEvent.mouseUp(editor.view.dom)
  await sleep(5)
  expect(press.handleScrollToSelection(editor.view)).toBe(false)
})

it('indents a list item with Tab only at its start', async () => {
  const item = (text: string) => ({
    type: 'listItem',
    content: [{ type: 'paragraph', content: [{ type: 'text', text }] }],
  })
  const { editor } = await openEditor([{ type: 'bulletList', content: [item('Rest'), item('Insulin')] }])
  await clickInto(editor)
  const tabAt = (text: string, offset: number) => {
    let pos = 0
    editor.state.doc.descendants((node, at) => {
      // Matches a whole text node, so the second call has to pass the text as it reads by then.
      // `at` is the position before the first letter, which makes `offset` a count of letters.
      if (node.text === text) pos = at
    })
    editor.commands.setTextSelection(pos + offset)
    fireEvent.keyDown(editor.view.dom, { key: 'Tab' })
  }
  await act(async () => tabAt('Insulin', 7))
  await act(async () => void editor.commands.insertContent('10 units'))
  // The inserted text has no leading space; the one before `10` comes from Tab at the end of the
  // word.
  expect(editor.getText()).toContain('Insulin 10 units')
  expect(editor.$nodes('bulletList')).toHaveLength(1)
  await act(async () => tabAt('Insulin 10 units', 0))
  // A second list node means that the item was indented into a list of its own.
  expect(editor.$nodes('bulletList')).toHaveLength(2)
})
