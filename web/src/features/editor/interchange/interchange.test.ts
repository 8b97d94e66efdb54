/*
 * Pins down the conversions between HTML, markdown and editor JSON with exact input and output
 * pairs. Cleaning is tested alone first, then together with the writing of markdown, and last the
 * reading of markdown from elsewhere.
 */
import { expect, it } from 'vitest'
import { htmlToMarkdown } from './html-to-markdown'
import { sanitizeNoteHtml } from './sanitize-html'
import { markdownToEditorJson } from './to-editor-json'

const table = (rows: string) => `<table><tbody>${rows}</tbody></table>`

// An `http` link keeps only its text, while the `https` check ignores case and a leading space.
// Removing a `rowspan` leaves the next row one cell short, so its last cell is widened to two
// columns.
it.each([
  ['<p>a<script>x()</script><img alt="b"><object>c</object></p>', '<p>a</p>'],
  ['<a href="http://a.test">a</a><a href=" HTTPS://b.test">b</a>', 'a<a href=" HTTPS://b.test">b</a>'],
  [
    table('<tr><td rowspan="2">a</td><td>b</td></tr><tr><td>c</td></tr>'),
    table('<tr><td>a</td><td>b</td></tr><tr><td colspan="2">c</td></tr>'),
  ],
  [
    table('<tr><td colspan="2">a</td></tr><tr><td>b</td><td>c</td></tr>'),
    table('<tr><td colspan="2">a</td></tr><tr><td>b</td><td>c</td></tr>'),
  ],
])('cleans %s', (html, cleaned) => expect(sanitizeNoteHtml(html)).toBe(cleaned))

// A table without a header gets its separator after the first row, and a header cell over two
// columns adds an empty cell. Only a "<" that could open a tag is escaped, so "<92%" stays as it
// is.
it.each([
  ['<p>10<sup>9</sup>/L on the 2<sup>nd</sup></p>', '10^9/L on the 2nd'],
  [
    '<sup><i style="vertical-align:super">3</i></sup>, 10<i style="vertical-align: super">3</i>',
    '^_3_, 10^_3_',
  ],
  ['<p><s>5 mg</s> 10 mg</p>', '~~5 mg~~ 10 mg'],
  [table('<tr><td>Hb</td><td>7.1</td></tr>'), '| Hb | 7.1 |\n| --- | --- |'],
  ['<h2>Plan</h2><hr><p>SpO2 &lt;92%, Hb &lt;low&gt;</p>', '## Plan\n\n---\n\nSpO2 <92%, Hb \\<low>'],
  [
    '<table><thead><tr><th colspan="2">a|b</th></tr></thead><tbody><tr><th><p>c</p><p>d</p></th><td></td></tr><tr><td></td><td>e</td></tr></tbody></table>',
    '| a\\|b |  |\n| --- | --- |\n| c d |  |\n|  | e |',
  ],
])('writes %s as markdown', (html, markdown) => expect(htmlToMarkdown(html)).toBe(markdown))

it('reads external markdown into standard blocks, without its handlers and unsafe links', () => {
  const json = markdownToEditorJson(
    '<b onclick="x()">Hb</b> <lower limit> [here](javascript:x())\n\n- [x] Done',
  )
  expect(json.content).toMatchObject([
    { content: [{ text: 'Hb' }, { text: ' <lower limit> here' }] },
    { type: 'taskList', content: [{ attrs: { checked: true } }] },
  ])
  // Searches the whole result, so a handler or link kept in any mark or attribute would fail it.
  expect(JSON.stringify(json)).not.toContain('x()')
})
