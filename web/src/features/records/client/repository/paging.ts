import { NalvoCareApiError } from '../errors'

/** Fetches every page. Also stops at a repeated token, which would loop forever. */
export async function* pagesOf<Page extends { next_token?: string | null }>(
  fetchPage: (offset: string | undefined) => Promise<Page | null>,
): AsyncGenerator<Page> {
  const seen = new Set<string>()
  let offset: string | undefined
  do {
    if (offset) seen.add(offset)
    const page = await fetchPage(offset)
    // A captive portal's sign-in page returns 200 too; it must not be read as an empty list.
    if (!page) throw new NalvoCareApiError('The records service answered without a list')
    yield page
    offset = page.next_token ?? undefined
  } while (offset && !seen.has(offset))
}

/** The time up to which the cached rows are complete: only later changes need to be fetched. */
export const watermarkOf = (rows: readonly { updatedAt?: number; isFromPartialList?: boolean }[]): number =>
  rows.reduce(
    (latest, { updatedAt, isFromPartialList }) =>
      typeof updatedAt === 'number' && !isFromPartialList ? Math.max(latest, updatedAt) : latest,
    0,
  )

/** A change during the paging can put an item on two pages; the newer version stays. */
export function newestOfEach<T>(
  items: T[],
  idOf: (item: T) => string,
  timeOf: (item: T) => number | undefined,
) {
  const byId = new Map<string, T>()
  for (const item of items) {
    const known = byId.get(idOf(item))
    if (!known || (timeOf(item) ?? 0) > (timeOf(known) ?? 0)) byId.set(idOf(item), item)
  }
  return [...byId.values()]
}
