import { Children, createContext, memo, use, useMemo, type ReactNode } from 'react'
import Markdown, { type Components, type ExtraProps } from 'react-markdown'
import { remarkClinicalSyntax } from '@/features/note/blocks'
import { linkReferences, REFERENCE_SCHEME, splitBlocks } from './answer-text'
import { AskAiReferenceChip } from './reference-chip'
import type { AskAiReference, ReferenceDetails } from './types'

interface AnswerOptions {
  references: readonly AskAiReference[]
  details?: ReferenceDetails
  /** Fades each new word in. */
  animate?: boolean
}

const OptionsContext = createContext<AnswerOptions>({ references: [] })

/** Words are keyed by position, so only new ones fade in. */
function Words({ children }: { children: ReactNode }) {
  if (!use(OptionsContext).animate) return children
  return Children.map(children, (child) => {
    if (typeof child !== 'string' || !child.trim()) return child
    return child.match(/\s*\S+\s*/g)!.map((word, index) => (
      <span key={index} className="ask-ai-word">
        {word}
      </span>
    ))
  })
}

/** The agent reads transcripts and uploaded files, so its links are not to be trusted: only references show. */
function ReferenceLink({ href }: { href?: string }) {
  const { references, details, animate } = use(OptionsContext)
  const reference = references.find(({ id }) => href === REFERENCE_SCHEME + id)
  if (!reference) return null
  return (
    <span className={animate ? 'ask-ai-word' : undefined}>
      <AskAiReferenceChip reference={reference} detail={details?.get(reference.id)} />
    </span>
  )
}

const withWords =
  (Tag: 'p' | 'strong') =>
  ({ children }: { children?: ReactNode }) => (
    <Tag>
      <Words>{children}</Words>
    </Tag>
  )

const BlockContext = createContext('')

/** A list counts on from its first number, and would show "2." and "5." as "2." and "3.". */
function ListItem({ node, children }: ExtraProps & { children?: ReactNode }) {
  const number = Number.parseInt(use(BlockContext).slice(node?.position?.start.offset))
  return (
    <li value={number > 1 ? number : undefined}>
      <Words>{children}</Words>
    </li>
  )
}

const components: Components = {
  p: withWords('p'),
  li: ListItem,
  strong: withWords('strong'),
  a: ReferenceLink,
  // Loading an image would send its URL, and any note text in it, to a host of the agent's choice
  img: ({ alt }) => alt,
}

const plugins = [remarkClinicalSyntax]

/** No URL ever reaches the DOM, so none needs sanitising. */
const keepUrl = (url: string) => url

const Block = memo(({ markdown }: { markdown: string }) => (
  <BlockContext value={markdown}>
    <Markdown remarkPlugins={plugins} components={components} urlTransform={keepUrl}>
      {markdown}
    </Markdown>
  </BlockContext>
))

export const AskAiAnswer = memo(
  ({ text, references, details, animate }: AnswerOptions & { text: string }) => {
    const options = useMemo(() => ({ references, details, animate }), [references, details, animate])
    return (
      <OptionsContext value={options}>
        <div className="ask-ai-answer leading-[1.55]">
          {splitBlocks(linkReferences(text, references)).map((markdown, index) => (
            <Block key={index} markdown={markdown} />
          ))}
        </div>
      </OptionsContext>
    )
  },
)
