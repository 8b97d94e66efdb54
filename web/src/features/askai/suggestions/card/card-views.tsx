/*
 * Lays out the text of a suggestion as a change, an addition or a removal. The change and addition
 * views pass their text through one renderer, which chooses between plain text and Markdown. A
 * removal is shown as plain struck text, with a hidden label for screen readers.
 */
import type { ReactNode } from 'react'
import Markdown from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { escapeSign, numberEscaper, remarkClinicalSyntax } from '@/features/note/blocks'
import type { SuggestionView } from '../types'

export function SuggestionChangeView({ before, after, context, markdown }: SuggestionView) {
  return (
    <>
      <div className="pl-3 text-ink-soft">
        <Label>Current</Label>
        <SuggestionText text={before} markdown={markdown} />
      </div>
      <div className="border-l-2 border-primary pl-2.5">
        <Label>Suggested</Label>
        <SuggestionText text={after} markdown={markdown} />
        <Context text={context} />
      </div>
    </>
  )
}

export function SuggestionAddView({ after, markdown, sectionName }: SuggestionView) {
  return (
    <div className="border-l-2 border-primary pl-2.5">
      <Label>Add to {sectionName}</Label>
      <SuggestionText text={after} markdown={markdown} />
    </div>
  )
}

export function SuggestionRemovalView(props: { label: string; text: string; context?: string | undefined }) {
  return (
    <div>
      <Label>{props.label}</Label>
      <span className="sr-only">Suggested removal:</span>
      <del className="font-medium text-ink-soft">{props.text}</del>
      <Context text={props.context} />
    </div>
  )
}

const Label = ({ children }: { children: ReactNode }) => (
  <div className="text-xs text-ink-faint select-none">{children}</div>
)

/**
 * An empty context gives no element, just like a missing one.
 */
const Context = ({ text }: { text: string | undefined }) =>
  text ? <div className="text-xs text-ink-soft">{text}</div> : null

/** "5~10 mg, then 20~30 mg" is not strikethrough. */
const plugins = [[remarkGfm, { singleTilde: false }] as [typeof remarkGfm, object], remarkClinicalSyntax]

/**
 * Empty text becomes a dash, so a change from nothing still shows a "Current" value. Plain text
 * keeps its line breaks through CSS. Markdown is escaped line by line before parsing, with one
 * numberEscaper for the whole text. HTML is skipped, links are reduced to their text, and images
 * disappear because they have no children to unwrap.
 */
function SuggestionText({ text, markdown }: { text: string; markdown: boolean | undefined }) {
  if (!text) return <div className="text-ink-faint">—</div>
  if (!markdown) return <div className="whitespace-pre-line">{text}</div>
  return (
    <div className="ask-ai-card-markdown">
      <Markdown remarkPlugins={plugins} skipHtml disallowedElements={['a', 'img']} unwrapDisallowed>
        {text.split('\n').map(escapeSign).map(numberEscaper()).join('\n')}
      </Markdown>
    </div>
  )
}
