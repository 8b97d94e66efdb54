/*
 * Builds the complete HTML page that is printed as a PDF. The agent's HTML is cleaned first, and
 * its styles and body are then set into a frame with the letterhead images and the AI line. The
 * letterhead is used twice more: its image addresses decide what the security policy lets the page
 * load, and its sizes become the CSS variables of the frame.
 */
import { escapeHtml } from '@common/escape-html.ts'
import { cssLength, type PrintLetterhead } from '@/features/note/print'
import { cleanPdfHtml } from './clean-html'
import pageStyles from './pdf-page.css?raw'

const AI_LINE = 'AI-generated from the note. Please verify before use.'

/** Whether something, such as a signature, stands at the foot of the agent's page. */
const hasFoot = (html: string) =>
  html
    .split(/[{}"]/)
    .some(
      (style) =>
        /position\s*:\s*absolute/i.test(style) &&
        /(?<![-\w])bottom\s*:/i.test(style) &&
        !/(?<![-\w])top\s*:/i.test(style),
    )

/** The agent's HTML on an A4 page, between the letterhead and the line that says who wrote it. */
export function buildPdfHtml(html: string, title: string, letterhead: PrintLetterhead = {}): string {
  // Everything below uses the cleaned parts, so hasFoot judges only what will be printed.
  const { css, body } = cleanPdfHtml(html)
  const image = (side: string, url: string | undefined) =>
    url ? `<img class="print-hf-img print-${side}-img" alt="" src="${escapeHtml(url)}">` : ''
  // The policy precedes the styles and images because a policy in a meta element does not cover
  // what stands before it. The css goes in unescaped: the sanitiser has removed each "<", so it
  // cannot close its style element.
  return `<!DOCTYPE html>
<html><head><meta charset="utf-8"><title>${escapeHtml(title)}</title>
<meta http-equiv="Content-Security-Policy" content="${escapeHtml(securityPolicy(letterhead))}">
<style>${frameSizes(letterhead)}\n${pageStyles}</style>
<style>${css}</style>
</head><body>
<div class="print-header-frame">${image('header', letterhead.headerImage)}</div>
<div class="print-footer-frame"><div class="pdf-ai-line">${AI_LINE}</div><div class="pdf-footer-art">${image('footer', letterhead.footerImage)}</div></div>
<div class="print-flow"><div class="print-body${hasFoot(css + body) ? ' page-high' : ''}">${body}</div></div>
</body></html>`
}

/** The second line of defence: whatever gets past the sanitiser still cannot load anything. */
function securityPolicy({ headerImage = '', footerImage = '' }: PrintLetterhead): string {
  const origins = [headerImage, footerImage]
    .filter((url) => /^https?:/i.test(url) && URL.canParse(url))
    .map((url) => new URL(url).origin)
  return `default-src 'none'; style-src 'unsafe-inline'; img-src ${['data:', ...new Set(origins)].join(' ')}`
}

function frameSizes(letterhead: PrintLetterhead): string {
  // A height without an image still counts as a header. With neither, the other header settings
  // are ignored and 36px is reserved; an image without a usable height gets 3cm.
  const hasHeader = letterhead.headerImage || letterhead.headerHeight
  const hasFooter = letterhead.footerImage || letterhead.footerHeight
  const header = hasHeader ? letterhead : {}
  const footer = hasFooter ? letterhead : {}
  return `:root {
  --header-top: ${cssLength(header.headerTopMargin) ?? '0px'};
  --header-height: ${cssLength(header.headerHeight) ?? (hasHeader ? '3cm' : '36px')};
  --header-width: ${cssLength(header.headerWidth) ?? '100%'};
  --footer-height: ${cssLength(footer.footerHeight) ?? (hasFooter ? '3.5cm' : '16px')};
  --footer-width: ${cssLength(footer.footerWidth) ?? '100%'};
  --ai-line-height: 20px;
}`
}
