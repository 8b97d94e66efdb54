/*
 * Converts markdown through the narrative, list and key-value sections and compares the resulting
 * blocks. Real markup must give the same document as the editor's own import of the HTML from
 * `marked`, while clinical text that merely resembles markup must come through literally. Further
 * cases cover signed values between lists, checkboxes, rows wider than their table's header, and
 * the plain-text fallback when parsing throws.
 */
import { generateJSON, type JSONContent } from '@tiptap/core'
import { marked } from 'marked'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { convert, noteSchema, standardExtensions, texts } from './note.testing'

const narrative = (markdown: string) => convert('NARRATIVE', { markdown }).blocks

// The fallback test breaks `DOMParser` on its prototype, which would fail every later conversion
// if it stayed.
afterEach(() => vi.restoreAllMocks())

describe('markdown in a note', () => {
  it.each([
    '# One\n## Two\n### Three\n#### Four',
    'A **bold _and italic_** word, ~~gone~~, **`code`** and [a **link**](https://example.org/a?b=1&c=2)',
    '*BP 140/90* and **5** (*2 days*)',
    'one line\ngoes on  \nand breaks\n\nBP <140 & pulse > 60, 38 &deg;C',
    '- a\n  - b\n    1. c\n- d\n\n3. x\n\n4. y',
    '-\n- b\n  > quoted',
    '> a\n>\n> - b\n\n---\n\n```\nx  < y\n```',
    '| A | B |\n| --- | --- |\n| 1 \\| 2 | |\n| **x** | y<br>z |',
    '<u>under</u> <mark>lit</mark> SpO<sub>2</sub>',
    '[run](javascript:alert(1))',
  ])("matches the editor's own import: %j", (markdown) => {
    // Both sides pass through the schema, which fills in default attributes, so that just real
    // differences fail.
    const loaded = (document: JSONContent): unknown => noteSchema.nodeFromJSON(document).toJSON()
    expect(loaded({ type: 'doc', content: narrative(markdown) })).toEqual(
      loaded(generateJSON(marked.parse(markdown, { async: false, breaks: true }), standardExtensions)),
    )
  })

  // A second entry is the expected text where it differs from the markdown; otherwise `text`
  // defaults to the input.
  it.each([
    ['Allergies: <none reported>'],
    ['<awaiting report>'],
    ['keep <a few days> off'],
    ['<script>alert(1)</script>'],
    ['5~10 mg, then 20~30 mg'],
    ['WBC 5*10^9/L, platelets 200*10^9/L'],
    ['Tab A 1*BD, Tab B 2*OD'],
    ['Tab A 500 mg*3 days*BD'],
    ['+ ve for NS1'],
    ['- ve for NS1'],
    ['- 2.50 DS'],
    ['- 2 DS'],
    ['> 3 weeks'],
    ['>= 3 weeks'],
    ['# femur'],
    ['X-ray:\n# L4\n# 5th metatarsal\n# R femur\n# (L) NOF\n# 3,4 ribs\n# Supracondylar humerus'],
    ['# Distal radius'],
    ['Allergies:\n-'],
    ['98. 6 at noon\n101. 2 at night'],
    ['28. 12. 2026: fever\n28. 12. 2026: rash'],
    ['0. 5 mg'],
    ['2024.'],
    ['At night:\n1. Tab A\n3. Tab C'],
    ['[Plan]: rest'],
    ['10<sup>9</sup>/L', '10^9/L'],
    ['![rash on the arm](https://example.org/a.png)', 'rash on the arm'],
  ])('keeps as plain text what only looks like markup: %j', (markdown, text = markdown) => {
    // "Seen." is block 0, so the sample is block 1. The capturing group keeps each "\n" in the
    // split, to be matched as a hard break.
    expect(narrative(`Seen.\n\n${markdown}`)[1]).toEqual({
      type: 'paragraph',
      content: text
        .split(/(\n)/)
        .map((part) => (part === '\n' ? { type: 'hardBreak' } : { type: 'text', text: part })),
    })
  })

  it.each(['\n', '\n\n'])('keeps the sign of "- ve" below a list, after %j', (gap) => {
    // Three blocks are expected: the list ends before the signed value, which becomes a paragraph,
    // and "- Rash" opens a new list.
    const blocks = narrative(`- NS1 + ve${gap}- ve for malaria${gap}- Rash`)
    expect(blocks.map(texts)).toEqual([[['NS1 + ve']], '- ve for malaria', [['Rash']]])
  })

  it('keeps checked items, in a task list and in a mixed list', () => {
    const [tasks] = narrative('- [x] Blood count\n- [ ] X-ray')
    expect(tasks).toMatchObject({
      type: 'taskList',
      content: [{ attrs: { checked: true } }, { attrs: { checked: false } }],
    })
    expect(texts(tasks!)).toEqual([['Blood count'], ['X-ray']])
    // One item without a checkbox makes it an ordinary list, where "[x]" has to survive as text.
    expect(texts(narrative('- [x] Blood count\n- Rest')[0]!)).toEqual([['[x] Blood count'], ['Rest']])
  })

  it.each(['| Drug | Dose |\n|---|---|', 'Drug | Dose\n--- | ---'])(
    'keeps the cells of a table that are beyond its header: %j',
    (header) => {
      // The first row fills three cells under two headers, so one empty header is added; its empty
      // fourth cell adds none, and the escaped bar doesn't split "A | B". "Rest" shows that the
      // text after a widened table is still read from the right place.
      const [table, below] = narrative(`${header}\n| A \\| B | 5 mg | 3 days | |\n| C |\n\nRest`)
      expect(texts(table!)).toEqual([
        [['Drug'], ['Dose'], ['']],
        [['A | B'], ['5 mg'], ['3 days']],
        [['C'], [''], ['']],
      ])
      expect(texts(below!)).toBe('Rest')
    },
  )

  it('falls back to plain text, and reports it, when the import fails', () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
    // Patched on the prototype, so that it throws for whichever parser instance the import
    // creates.
    vi.spyOn(DOMParser.prototype, 'parseFromString').mockImplementation(() => {
      throw new Error('broken')
    })
    expect(narrative('**Rest**').map(texts)).toEqual(['**Rest**'])
    // Lists and key-value fields must keep the asterisks too, not lose the item.
    expect(texts(convert('LIST', { items: ['**Rest**'] }).block)).toEqual([['**Rest**']])
    expect(texts(convert('KEY_VALUE', { items: [{ key: 'Plan', value: '**Rest**' }] }).block)).toEqual([
      '**Rest**',
    ])
    expect(warn).toHaveBeenCalledWith('[scribe-converters] generateJSON failed', expect.any(Error))
  })
})
