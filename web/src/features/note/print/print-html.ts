import { escapeHtml } from '@common/escape-html.ts'
import { sessionOf } from '@/core/store'
import { formatDateTime } from '@/core/ui'
import { patientOfSession } from '@/features/patient'
import { compactPrintTransform } from './body/transform'
import { cssLength, type PrintLetterhead } from './letterhead'
import printStyles from './print.css?raw'

const GENDERS = new Map([
  ['M', 'Male'],
  ['F', 'Female'],
  ['O', 'Other'],
])

/** The HTML of "Name | 34 yrs | Female" with the session's date; undefined when nothing is known of the patient. */
export function buildPatientLine(sessionId: string): string | undefined {
  const patient = patientOfSession(sessionId)
  const parts = [
    patient?.username && `<span class="patient-name">${escapeHtml(patient.username)}</span>`,
    // An age of 0 means that it is unknown.
    patient?.age && escapeHtml(`${patient.age} yrs`),
    GENDERS.get(patient?.biologicalSex ?? ''),
  ].filter(Boolean)
  if (parts.length === 0) return undefined
  const { date, time } = formatDateTime(sessionOf(sessionId)?.created_at ?? '')
  const when = date && `<span class="print-date">${date}, ${time}</span>`
  return `<span>${parts.join('<span class="separator">|</span>')}</span>${when}`
}

type PrintMode = 'print' | 'preview'

/** A complete A4 document from the rendered note's HTML. */
export function buildPrintHtml(
  noteHtml: string,
  letterhead: PrintLetterhead,
  patientLine?: string,
  mode: PrintMode = 'print',
  compact = false,
): string {
  return buildPage(compactPrintTransform(noteHtml, compact), { letterhead, patientLine, mode, compact })
}

interface PageOptions {
  letterhead: PrintLetterhead
  patientLine: string | undefined
  /** "print" repeats the letterhead and the patient line on every page; "preview" is one long page. */
  mode: PrintMode
  compact: boolean
}

/** The document around a body that has been transformed already. */
export function buildPage(bodyHtml: string, { letterhead, patientLine, mode, compact }: PageOptions): string {
  const header = frame('header', letterhead.headerImage, letterhead.headerHeight)
  const footer = frame('footer', letterhead.footerImage, letterhead.footerHeight)
  const patient = patientLine ? `<div class="print-patient-line">${patientLine}</div>` : ''
  const body = `<div class="print-body">${bodyHtml}</div>`
  const table = `<table class="print-table"><thead><tr><td>${patient}</td></tr></thead><tbody><tr><td>${body}</td></tr></tbody></table>`
  const content =
    mode === 'print'
      ? `${header}${footer}<div class="print-flow">${table}</div>`
      : header + patient + body + footer
  const classes = [mode === 'print' && 'paged', compact && 'compact'].filter(Boolean).join(' ')
  // Without a title, a PDF's viewer shows this computer's address
  return `<!DOCTYPE html>
<html><head><meta charset="utf-8"><title>Clinical note</title><base href="${escapeHtml(window.location.origin)}">
<style>${fontFaces()}\n${frameSizes(letterhead)}\n${printStyles}</style>
</head><body class="${classes}">${content}</body></html>`
}

/** A frame without an image keeps the space free for pre-printed paper. */
function frame(side: 'header' | 'footer', image: string | undefined, height: string | undefined): string {
  if (!image && !cssLength(height)) return ''
  const picture = image
    ? `<img class="print-hf-img print-${side}-img" alt="" src="${escapeHtml(image)}">`
    : ''
  return `<div class="print-${side}-frame">${picture}</div>`
}

function frameSizes(letterhead: PrintLetterhead): string {
  return `:root {
  --header-width: ${cssLength(letterhead.headerWidth) ?? '100%'};
  --header-height: ${cssLength(letterhead.headerHeight) ?? '3cm'};
  --header-top: ${cssLength(letterhead.headerTopMargin) ?? '0px'};
  --footer-width: ${cssLength(letterhead.footerWidth) ?? '100%'};
  --footer-height: ${cssLength(letterhead.footerHeight) ?? '3.5cm'};
}`
}

/** The application's fonts. Their files load from its own server, which also serves the document to be printed. */
function fontFaces(): string {
  const isOwn = ({ href }: CSSStyleSheet) => !href || href.startsWith(`${window.location.origin}/`)
  return [...document.styleSheets]
    .filter(isOwn)
    .flatMap((sheet) => [...sheet.cssRules])
    .filter((rule) => rule instanceof CSSFontFaceRule)
    .map((rule) => rule.cssText)
    .join('\n')
}
