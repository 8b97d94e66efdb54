/*
 * Times the records client without a view: a cold opening over the network, the background
 * thumbnails, reads from the cache and the clearing of it. The steps share one client and its
 * database, so each depends on the state the one before left. Wrappers around fetch count pages,
 * change requests and parallel thumbnail downloads on the way.
 */
import { sleep } from '@common/sleep.ts'
import { MedicalRecordsClient } from '@/features/records/client'
import { releaseThumbnailUrl } from '@/features/records/client/db/thumbnail-urls'
import type { Bench } from './bench'
import { answerRecordRequests, manyRecords } from './records-service'
import { atMost, exactly, under } from './targets'
import { describeLongestTask, longestTaskDuring, ms } from './timing'

const COUNT = 2000
const scope = { bid: 'bench', patientId: 'patient' }

/** How long `work` takes, and the longest task of the page meanwhile. */
async function timed(work: () => Promise<unknown>) {
  let took = NaN
  const longest = await longestTaskDuring(async () => {
    const start = performance.now()
    await work()
    took = performance.now() - start
  })
  return { took, text: `${ms(took)}, longest task ${describeLongestTask(longest)}` }
}

/** Gives the most thumbnail requests that were under way at once. */
function watchThumbnailDownloads(): () => number {
  // Wraps whatever fetch is in place, so it must be called after answerRecordRequests to count the
  // requests answered in the page.
  const fetch = window.fetch.bind(window)
  let running = 0
  let most = 0
  window.fetch = (input, init) => {
    if (typeof input !== 'string' || !input.includes('/thumbnail/')) return fetch(input, init)
    most = Math.max(most, ++running)
    // Counts down on failure as well, or one failed download would raise the count for the rest of
    // the run.
    return fetch(input, init).finally(() => running--)
  }
  // NaN when no download was seen, because 0 would read as a good result.
  return () => most || NaN
}

export default {
  title: `Records client: ${COUNT} records with thumbnails, 100 a page`,
  async run() {
    const answer = await manyRecords(COUNT)
    const requests = { pages: 0, deltas: 0 }
    answerRecordRequests((url) => {
      // A list request with a lower bound on the update time asks for changes, others for a page.
      // 2000 records at 100 a page make the 20 expected.
      if (url.pathname.endsWith('/docs')) requests[url.searchParams.has('u_at__gt') ? 'deltas' : 'pages']++
      return answer(url)
    })
    const mostDownloads = watchThumbnailDownloads()
    let stored = 0
    const client = new MedicalRecordsClient({
      signedInBid: () => scope.bid,
      onLog: ({ platform }) => platform === 'database' && stored++,
    })
    const list = () => client.listLocalDocuments(scope)

    // As the records view opens: the list and the timeline at once.
    const cold = await timed(() =>
      Promise.all([client.listDocuments(scope), client.groupCollectionItems(scope)]),
    )
    // Starts after the cold opening, so it covers only the thumbnails still left then. The poll
    // makes it exact to about 20 ms.
    const thumbnails = await timed(async () => {
      for (;;) {
        if (stored >= COUNT) return
        await sleep(20)
      }
    })
    // An untimed read first, so the next one measures a repeated read.
    await list()
    const cached = await timed(list)
    // The ids are those that manyRecords gives. With the URLs released, the next list is read as
    // in a page that has made none yet.
    for (let index = 0; index < COUNT; index++) releaseThumbnailUrl(`record-${index}`)
    const afterReload = await timed(list)
    const clearing = await timed(() => client.clearDbForBid(scope.bid))

    return [
      { what: 'cold opening', measured: cold.text },
      {
        what: 'its requests',
        measured: `${requests.pages} pages, ${requests.deltas} for changes`,
        target: exactly(20, 'pages', requests.pages),
      },
      { what: 'thumbnails, in the background', measured: thumbnails.text },
      {
        what: 'thumbnail downloads at once',
        measured: String(mostDownloads()),
        target: atMost(6, '', mostDownloads()),
      },
      { what: 'cached list', measured: cached.text, target: under(200, 'ms', cached.took) },
      { what: 'cached list, first in a page', measured: afterReload.text },
      { what: 'clearing the workspace', measured: clearing.text, target: under(1000, 'ms', clearing.took) },
    ]
  },
} satisfies Bench
