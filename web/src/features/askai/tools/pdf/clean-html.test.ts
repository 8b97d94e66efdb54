// Sanitising the body needs a real browser's parser, and is tested end to end.

import { expect, it } from 'vitest'
import { cleanPdfHtml, sanitizePdfCss } from './clean-html'

/**
 * A base64 PNG is one of the few addresses that isDataImage accepts, so the first row expects it
 * to come back unchanged.
 */
const PICTURE = 'url("data:image/png;base64,AAAA")'

it.each([
  [`a { background: ${PICTURE} }`, `a { background: ${PICTURE} }`],
  ['a { background: URL( "https://x.test/a" ) red }', 'a { background: none red }'],
  ['a { background: url(data:image/svg+xml;base64,AAAA) }', 'a { background: none }'],
  ['a { background: url(https://x.test/note-text', 'a { background: none'],
  ['a { background: image-set("https://x.test/a" 1x', 'a { background: none'],
  ['a { background: u\\rl(https://x.test) }', 'a { background: none }'],
  ['@im@import;port "https://x.test"; a {}', ' a {}'],
  ['a { background: urlexpression(https://x.test) }', 'a { background: none }'],
  [String.raw`li::before { content: "\2022 5 mg\A" }`, 'li::before { content: "•5 mg " }'],
  [`@import url('https://x.test/?family=Inter:wght@400;700'); a {}`, ' a {}'],
  ['@import "https://x.test/?family=Inter:wght@400;700"; a {}', ' a {}'],
  [`a { background: url('https://x.test/a(1).png') }`, 'a { background: none }'],
  [
    '.page { height: 297mm; overflow: hidden }',
    '.page { min-height: min(297mm, var(--text-height)); overflow: hidden }',
  ],
  [
    '.log { height: 120px; overflow-y: auto }',
    '.log { min-height: min(120px, var(--text-height)); overflow: visible }',
  ],
  [
    '.page { height: 1050px } .frame { position: relative; height: 100% }',
    '.page { min-height: min(1050px , var(--text-height))} .frame { position: relative; min-height: calc(var(--text-height) - 50px) }',
  ],
  ['.floats { overflow: hidden }', '.floats { overflow: hidden }'],
  [
    '.chart { align-items: flex-end; height: 160px; overflow: hidden }',
    '.chart { align-items: flex-end; height: 160px; overflow: hidden }',
  ],
  ['header { top: 0; position:fixed }', 'header { top: 0; position: static }'],
  ['.draft { position: fixed; opacity: 0.1 }', '.draft { position: fixed; opacity: 0.1 }'],
  ['</style><script>', '/style>script>'],
  [`${'@im'.repeat(50)}@import;${'port;'.repeat(49)}port "https://x.test";`, ''],
])('sanitises the CSS %s', (css, cleaned) => {
  // The comparison is exact, so a change in spacing fails as well.
  expect(sanitizePdfCss(css)).toBe(cleaned)
})

it('refuses HTML that is too long', () => {
  // One character over the limit. The length is checked before any parsing, so this case needs no
  // browser parser.
  expect(() => cleanPdfHtml('x'.repeat(300_001))).toThrow('html is too long')
})
