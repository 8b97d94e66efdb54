import type { GetSessionStatusResponse } from '../../sdk'

export interface SessionResults {
  transcript: string | null
  /** Safe to insert into a page. */
  notesHtml: string | null
}

interface TemplateResult {
  data?: unknown
  status?: string
  document_type?: string
}

/** The transcript and the first note of a processed session. */
export async function parseSessionData(status: GetSessionStatusResponse): Promise<SessionResults> {
  const results = (status.templates ?? []).flatMap((byId) => Object.values(byId) as TemplateResult[])
  const note = results.find(
    (result) =>
      result?.data &&
      result.status !== 'failure' &&
      (result.document_type === 'custom' || result.document_type === 'notes'),
  )
  return {
    transcript: status.transcript || null,
    notesHtml: note ? await toSafeHtml(note.data) : null,
  }
}

async function toSafeHtml(data: unknown): Promise<string> {
  const [{ marked }, { default: purify }] = await Promise.all([import('marked'), import('dompurify')])
  const markdown = typeof data === 'string' ? data : JSON.stringify(data, null, 2)
  // Images are removed too: fetching one would tell its host that the note was read.
  return purify.sanitize(await marked.parse(markdown), {
    USE_PROFILES: { html: true },
    FORBID_TAGS: ['style', 'form', 'img', 'picture', 'video', 'audio', 'source'],
    FORBID_ATTR: ['style', 'background'],
  })
}
