/*
 * Builds the page's pictures by computing SVG markup from small tables of heights and widths,
 * which `drawing` then parses into elements. The shapes carry class names instead of colours, so
 * their look is left to the style sheet. `icon` takes path markup, not text, and frames it in a
 * 24-unit square.
 */
import { drawing, h } from './dom.ts'

const bars = [10, 18, 26, 18, 10]

/** The product's mark and name. */
export function logo(alternative: string): HTMLElement {
  // Each bar is centred on y = 16: a height of 10 starts at 11 and ends at 21. The last one ends
  // at x = 29.75, which leaves the same 2.25 margin on both sides.
  const rects = bars.map(
    (height, i) =>
      `<rect x="${2.25 + i * 6}" y="${(32 - height) / 2}" width="3.5" height="${height}" rx="1.75"/>`,
  )
  return h(
    'span',
    { class: 'logo', role: 'img', 'aria-label': alternative },
    drawing(`<svg viewBox="0 0 32 32" aria-hidden="true">${rects.join('')}</svg>`),
    h('span', { 'aria-hidden': 'true' }, 'nalvo', h('b', {}, '.'), 'scribe'),
  )
}

/**
 * May use `icon` before its declaration, because it runs only when called.
 */
export const externalLink = () =>
  icon('<path d="M14 4h6v6M20 4l-9 9M17 14v4a2 2 0 0 1-2 2H6a2 2 0 0 1-2-2V9a2 2 0 0 1 2-2h4"/>')

export const icon = (paths: string) =>
  drawing(`<svg class="icon" viewBox="0 0 24 24" aria-hidden="true">${paths}</svg>`)

const speech = [14, 30, 46, 26, 58, 38, 20, 50, 64, 34, 22, 44, 28, 12]
const note = [
  { heading: 64, lines: [196, 148] },
  { heading: 52, lines: [176, 188, 92] },
  { heading: 40, lines: [164, 120] },
]

/** An illustration of speech turning into a note with headings. */
export function productPicture(): Element {
  // A negative delay starts each bar partway through its animation, so they are out of step from
  // the first frame.
  const wave = speech.map(
    (height, i) =>
      `<rect class="wave" style="animation-delay:${-i * 170}ms" x="${34 + i * 10}" y="${140 - height / 2}" width="5" height="${height}" rx="2.5"/>`,
  )
  // Carried from block to block, so the order matters: the headings land at 62, 120 and 192.
  let y = 62
  const text = note.map(({ heading, lines }) => {
    const parts = [`<rect class="heading" x="252" y="${y}" width="${heading}" height="8" rx="4"/>`]
    y += 18
    for (const width of lines) {
      parts.push(`<rect class="line" x="252" y="${y}" width="${width}" height="6" rx="3"/>`)
      y += 14
    }
    y += 12
    return parts.join('')
  })
  return drawing(`
    <svg class="picture" viewBox="0 0 500 280" role="img" aria-label="Speech becomes a structured note">
      <rect class="sheet" x="8" y="76" width="192" height="128" rx="14"/>
      ${wave.join('')}
      <path class="arrow" d="M204 140h16m-6-6 6 6-6 6"/>
      <rect class="sheet" x="228" y="24" width="256" height="232" rx="14"/>
      ${text.join('')}
    </svg>`)
}
