/*
 * Turns a record's markdown into React elements, with its markers repaired before parsing and its
 * own syntax handled by a plugin. The component overrides decide what a record may bring in: no
 * images, and links only of a few kinds.
 */
import Markdown, { type Components } from 'react-markdown'
import { remarkRecordSyntax, repairMarkers } from '../../fhir'

/**
 * Tests the start of the address, so a relative or missing one fails as well.
 */
const SAFE_LINK = /^(https?:\/\/|mailto:)/i
const plugins = [remarkRecordSyntax]

/**
 * An image renders nothing, so its address is never requested. A link that fails the test keeps
 * its text: the words stay readable but can't be clicked.
 */
const components: Components = {
  img: () => null,
  a: ({ href = '', children }) =>
    SAFE_LINK.test(href) ? (
      <a
        href={href}
        target="_blank"
        rel="noopener noreferrer"
        className="text-foreground-primary-default underline"
      >
        {children}
      </a>
    ) : (
      children
    ),
}

/**
 * Line breaks inside paragraphs and simple list items are kept, where HTML would fold them into
 * spaces.
 */
const look = [
  'space-y-2 overflow-x-auto wrap-break-word [&_:is(p,li:not(:has(p,ol,ul)))]:whitespace-pre-line [&_pre]:whitespace-pre-wrap',
  '[&_:is(h1,h2,h3,h4,h5,h6,strong,th)]:font-semibold [&_:is(ol,ul)]:list-[revert] [&_:is(ol,ul)]:pl-7',
  '[&_:is(td,th)]:border [&_:is(td,th)]:px-2 [&_:is(td,th)]:py-1 [&_th]:text-left',
  '[&_blockquote]:border-l-2 [&_blockquote]:pl-3 [&_blockquote]:text-ink-soft',
].join(' ')

/** Text from a record. It loads nothing, and HTML in it shows as text. */
export const RecordMarkdown = ({ markdown }: { markdown: string }) => (
  <div className={look}>
    <Markdown remarkPlugins={plugins} components={components}>
      {repairMarkers(markdown)}
    </Markdown>
  </div>
)
