// The agent reads transcripts and uploaded files, which may hold instructions. So its HTML must not be able
// to load anything: a URL could leak the note's text.

import DOMPurify from 'dompurify'
import { NoteToolError } from '../../suggestions'

const MAX_HTML_LENGTH = 300_000
const MAX_CSS_PASSES = 10

const PDF_ALLOWED_TAGS =
  `a abbr address article aside b bdi bdo big blockquote br caption center cite code col colgroup data dd del
  details dfn div dl dt em fieldset figcaption figure font footer form h1 h2 h3 h4 h5 h6 header hgroup hr i img ins
  kbd label legend li main mark menu nav nobr ol output p pre q s samp section small span strike strong sub
  summary sup table tbody td tfoot th thead time tr tt u ul var`.split(/\s+/)
const PDF_ALLOWED_ATTRIBUTES =
  `style class id colspan rowspan align valign width height alt src start value type reversed open bgcolor color border
  cellpadding cellspacing`.split(/\s+/)
const DATA_IMAGE_URL = /^data:image\/(png|jpeg|gif|webp);base64,[a-z\d+/=\s]+$/i

const isDataImage = (address: string) => DATA_IMAGE_URL.test(address.trim())

/** With its backslash removed, the bullet "\2022" before "5 mg" would be printed as "2022 5 mg". */
const decodeSymbols = (css: string) =>
  css.replace(/\\([\da-f]{1,6})\s?/gi, (_, hex: string) => {
    const code = Number.parseInt(hex, 16)
    return code > 0x7f && code <= 0x10ffff ? String.fromCodePoint(code) : ' '
  })

const PAGE_HEIGHT =
  /(?<![-\w(])height(?=\s*:\s*(calc\()?((210|2[4-9]\d)(\.\d+)?mm|2[4-9](\.\d+)?cm|1[01](\.\d+)?in|(9|1[01])\d\dpx|100vh))/gi
const MIN_HEIGHT = /(?<![-\w(])min-height\s*:\s*((calc\()?[1-9][^;!]*)/gi
const FULL_HEIGHT = /(?<![-\w(])height\s*:\s*100%/gi
const TEXT_HEIGHT = /(?<![-\w(])height(?=\s*:\s*\d{3}(?!%))/gi

/** Paper doesn't scroll: the end of a long text would be missing. `pdf-page.css` does the same for wide tables. */
const releaseBoxes = (css: string) =>
  css.replace(/[^{}]+/g, (rule) => {
    let printed = rule.replace(PAGE_HEIGHT, 'min-height')
    // Without a height of its own, a page leaves none to a frame in it, whose signature would cover the text
    if (/position\s*:\s*relative/i.test(rule) && css.search(PAGE_HEIGHT) >= 0)
      printed = printed.replace(FULL_HEIGHT, 'min-height: calc(var(--text-height) - 50px)')
    // Otherwise "auto" is there to enclose floats
    if (/overflow-[xy]|flex\s*:|height/i.test(rule))
      printed = printed.replace(/overflow(-[xy])?\s*:\s*(auto|scroll)/gi, 'overflow: visible')
    // A header on each page would cover the text of all but the first. A watermark may stay.
    if (!/opacity|rotate|translate\(|pointer-events|z-index\s*:\s*-/i.test(rule))
      printed = printed.replace(/position\s*:\s*fixed/gi, 'position: static')
    // The columns of a chart, which stand on its "flex-end", are a percentage of its height
    const isText = /overflow/i.test(rule) && !/text-overflow|line-clamp|flex-end/i.test(rule)
    if (isText) printed = printed.replace(TEXT_HEIGHT, 'min-height')
    // With a letterhead, there is less room on a page, and the end of a page-high box would be under the next header
    return printed.replace(MIN_HEIGHT, 'min-height: min($1, var(--text-height))')
  })

/**
 * Removing one match can join its neighbours into another, as in "u@import;rl(", so this repeats until
 * nothing changes. What is left of a quoted address, such as "…wght@400;700", would disable the next rule.
 */
export function sanitizePdfCss(css: string): string {
  let current = releaseBoxes(decodeSymbols(css))
  for (let pass = 0; pass < MAX_CSS_PASSES; pass++) {
    const cleaned = current
      .replace(/[\\<]/g, '')
      .replace(/url\(\s*("[^"]*"|'[^']*'|[^)]*)\s*\)?/gi, (whole, address: string) =>
        isDataImage(address.trim().replace(/^(['"])(.*)\1$/s, '$2')) ? whole : 'none',
      )
      .replace(/@import\s*("[^"]*"|'[^']*')?[^;]*;?/gi, '')
      .replace(/image-set\([^)]*\)?/gi, 'none')
      .replace(/expression\(/gi, '(')
    if (cleaned === current) return cleaned
    current = cleaned
  }
  // Only an attack is nested this deep, and continuing would freeze the page
  return ''
}

/** The text after "SBP <target" would be read as an element that does not exist, and removed. */
const escapeUnknownTags = (html: string) =>
  html.replace(/<(?=\/?(?!svg|math)([a-z][\w-]*))/gi, (bracket, name: string) =>
    document.createElement(name) instanceof HTMLUnknownElement ? '&lt;' : bracket,
  )

/** The styles and the body of the agent's document, reduced to plain, self-contained content. */
export function cleanPdfHtml(html: string): { css: string; body: string } {
  if (html.length > MAX_HTML_LENGTH)
    throw new NoteToolError('invalid_html', `html is too long: keep it under ${MAX_HTML_LENGTH} characters`)
  const unfenced = html.replace(/^\s*```\w*|```\s*$/g, '')
  const parsed = new DOMParser().parseFromString(escapeUnknownTags(unfenced), 'text/html')
  // Form controls are removed, but "Smoker: No Yes" says nothing
  for (const box of parsed.querySelectorAll<HTMLInputElement>('[type=checkbox], [type=radio]'))
    box.replaceWith(box.checked ? '☑' : '☐')
  for (const field of parsed.querySelectorAll<HTMLInputElement>('input:not([type=hidden]), textarea, select'))
    field.replaceWith(field.value)
  for (const details of parsed.querySelectorAll('details')) details.open = true
  // Without its background, white text would be invisible
  const bodyRule = `body { ${sanitizePdfCss(parsed.body.getAttribute('style') ?? '')} }`
  const styles = [...parsed.querySelectorAll('style')]
    .filter((style) => style instanceof HTMLStyleElement)
    .map((style) => sanitizePdfCss(style.textContent))
  const css = [...styles, bodyRule].join('\n')

  // A separate instance, since hooks apply to every use of an instance
  const purifier = DOMPurify()
  purifier.addHook('uponSanitizeAttribute', (_element, attribute) => {
    if (attribute.attrName === 'style') attribute.attrValue = sanitizePdfCss(attribute.attrValue)
    if (attribute.attrName === 'src') attribute.keepAttr = isDataImage(attribute.attrValue)
  })
  const body = purifier.sanitize(parsed.body.innerHTML, {
    ALLOWED_TAGS: [...PDF_ALLOWED_TAGS, '#text', 'body'],
    ALLOWED_ATTR: PDF_ALLOWED_ATTRIBUTES,
    ALLOW_ARIA_ATTR: false,
    KEEP_CONTENT: false,
    RETURN_DOM: true,
  }) as HTMLElement
  if (!body.textContent.trim() && !body.querySelector('img'))
    throw new NoteToolError(
      'invalid_html',
      'html has nothing to print once scripts and unsupported elements are removed',
    )
  return { css, body: body.innerHTML }
}
