import type { MedicalRecord } from '@/features/records/client'

/** Answers the page's requests to the records service and the vault in their place. Other requests go out. */
export function answerRecordRequests(answer: (url: URL) => object | undefined): void {
  const realFetch = window.fetch
  window.fetch = async (input, init) => {
    const body = typeof input === 'string' ? answer(new URL(input, window.location.href)) : undefined
    if (!body) return realFetch(input, init)
    // A real answer comes in a task of its own.
    await new Promise((resolve) => setTimeout(resolve, 2))
    return body instanceof Blob ? new Response(body) : Response.json(body)
  }
}

const PAGE_SIZE = 100

/** A list of `count` records with tags and thumbnails, a hundred a page, and no care contexts. */
export async function manyRecords(count: number) {
  const canvas = new OffscreenCanvas(320, 240)
  canvas.getContext('2d')!.fillRect(0, 0, 200, 100)
  const thumbnail = await canvas.convertToBlob({ type: 'image/jpeg' })
  const records = Array.from({ length: count }, (_, index): MedicalRecord => {
    const time = 1_700_000_000 - index * 86_400
    return {
      document_id: `record-${index}`,
      document_type: ['lr', 'ps', 'sc'][index % 3],
      file_type: 'PDF',
      upload_date: time,
      u_at: time,
      metadata: {
        title: `Record ${index}`,
        tags: ['sample'],
        thumbnail: `https://files.invalid/thumbnail/${index}`,
      },
    }
  })
  return ({ pathname, searchParams }: URL): object | undefined => {
    if (pathname.startsWith('/thumbnail/')) return thumbnail
    if (pathname.endsWith('/cases')) return { cases: [] }
    if (!pathname.endsWith('/docs')) return undefined
    const changed = records.filter((record) => record.u_at! > Number(searchParams.get('u_at__gt')))
    const start = Number(searchParams.get('offset'))
    return {
      items: changed.slice(start, start + PAGE_SIZE).map((item) => ({ record: { item } })),
      next_token: start + PAGE_SIZE < changed.length ? String(start + PAGE_SIZE) : '',
    }
  }
}
