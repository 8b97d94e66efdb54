/*
 * Shows the text of one session document, as a conversation for a transcript and as formatted
 * Markdown otherwise. The text comes from the store if it is known there; if not, an effect
 * fetches it, writes it to the store and keeps a copy in local state. Both sources meet in one
 * value, where null means "not read yet" and an empty string means "read, but empty". That value
 * and the failure flag decide between the retry message, the placeholder, the empty notice and the
 * text.
 */
import purify from 'dompurify'
import { marked } from 'marked'
import { useEffect, useMemo, useState } from 'react'
import { useAppStore, type SessionDocument } from '@/core/store'
import { Button, Skeleton } from '@/core/ui'
import { fetchDocumentMarkdown } from '@/features/note'

type Readable = Pick<SessionDocument, 'document_id' | 'document_type' | 'content' | 'get_url'>

interface DocumentTextProps {
  sessionId: string
  document: Readable
}

export function DocumentText({ sessionId, document }: DocumentTextProps) {
  const { document_type } = document
  const { content, hasFailed, readAgain } = useContent(sessionId, document)
  if (hasFailed)
    return (
      <div role="alert" className="flex items-center justify-between gap-4">
        This document could not be read.
        <Button variant="outline" size="sm" onClick={readAgain}>
          Try again
        </Button>
      </div>
    )
  if (content === null) return <Placeholder />
  if (!content.trim()) return <NothingWritten />
  return document_type === 'transcript' ? <Conversation text={content} /> : <Markdown text={content} />
}

export const NothingWritten = () => <p className="text-ink-soft">There is nothing in this document.</p>

/** Reads the document's text into the store, unless it is there. */
function useContent(sessionId: string, { document_id, document_type, content: known, get_url }: Readable) {
  // For a document that the store doesn't list.
  const [read, setRead] = useState<string | null>(null)
  // The store's text wins over the local copy, so later changes to it are shown. An empty string
  // counts as known and is not fetched.
  const content = known ?? read
  const [hasFailed, setHasFailed] = useState(false)
  // A failure turns this off, so the effect does not fetch in a loop. "Try again" clears the flag,
  // which turns it on and runs the effect once more.
  const isMissing = content === null && !hasFailed

  useEffect(() => {
    if (!isMissing) return undefined
    // After an unmount or a change of document, a late answer still goes to the store under the
    // ids it was asked for, but no longer touches this component's state.
    let wanted = true
    void fetchDocumentMarkdown(sessionId, document_id, get_url, document_type === 'transcript').then(
      (text) => {
        if (text !== null)
          useAppStore.getState().setSessionV2Document(sessionId, document_id, { content: text })
        if (!wanted) return
        setRead(text)
        setHasFailed(text === null)
      },
    )
    return () => {
      wanted = false
    }
  }, [sessionId, document_id, document_type, get_url, isMissing])

  // A failure no longer counts once the text has reached the store by another way.
  return { content, hasFailed: hasFailed && content === null, readAgain: () => setHasFailed(false) }
}

const Placeholder = () => (
  <div role="status" aria-label="Loading" className="flex flex-col gap-3">
    {['w-1/4', 'w-5/6', 'w-2/3', 'w-3/4'].map((width) => (
      <Skeleton key={width} className={`h-4 ${width}`} />
    ))}
  </div>
)

/** A line is what one person said, "Doctor: Good morning." */
function Conversation({ text }: { text: string }) {
  return (
    <div className="flex flex-col gap-2.5 leading-6 select-text">
      {text.split('\n').map((line, index) => {
        // "Doctor: Good morning." gives the speaker "Doctor" and the words "Good morning." A line
        // such as "At 10:30 we left" has no space after its colon, so it does not match and is
        // shown whole.
        const [, speaker, words] = /^([^:]{1,30}):\s+(.*)$/.exec(line) ?? []
        return (
          <p key={index} className="whitespace-pre-wrap">
            {speaker ? (
              <>
                <span className="mr-2 font-semibold">{speaker}</span>
                {words}
              </>
            ) : (
              line
            )}
          </p>
        )
      })}
    </div>
  )
}

export function Markdown({ text }: { text: string }) {
  // Sanitizing has to come last, on the HTML that marked produced, because the result is put into
  // the page as it is. With `breaks`, a single line break in the note stays a line break.
  const html = useMemo(
    () =>
      purify.sanitize(marked.parse(text, { async: false, breaks: true }), {
        USE_PROFILES: { html: true },
        // A picture from elsewhere would tell its host that the note was read.
        FORBID_TAGS: ['style', 'form', 'img', 'picture', 'video', 'audio', 'source'],
        FORBID_ATTR: ['style', 'background'],
      }),
    [text],
  )
  return <article className={noteLook} dangerouslySetInnerHTML={{ __html: html }} />
}

const noteLook = [
  'leading-6 select-text [&>:first-child]:mt-0',
  '[&_h1]:mt-6 [&_h1]:mb-2 [&_h1]:text-lg [&_h1]:font-semibold',
  '[&_h2]:mt-6 [&_h2]:mb-1.5 [&_h2]:text-base [&_h2]:font-semibold',
  '[&_h3]:mt-6 [&_h3]:mb-1.5 [&_h3]:text-base [&_h3]:font-semibold [&_strong]:font-medium',
  '[&_p]:my-2 [&_ul]:list-disc [&_ul]:pl-5 [&_ol]:list-decimal [&_ol]:pl-5 [&_li]:my-0.5 [&_li]:marker:text-ink-faint',
  '[&_table]:my-3 [&_table]:w-full [&_td]:border [&_td]:px-2 [&_td]:py-1 [&_th]:border [&_th]:px-2 [&_th]:py-1 [&_th]:text-left',
].join(' ')
