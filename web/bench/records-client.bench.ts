import { sleep } from '@common/sleep.ts'
import { MedicalRecordsClient } from '@/features/records/client'
import { releaseThumbnailUrl } from '@/features/records/client/db/thumbnail-urls'
import type { Bench } from './bench'
import { answerRecordRequests, manyRecords } from './records-service'

const COUNT = 2000
const scope = { bid: 'bench', patientId: 'patient' }

/** How long `work` takes, and the longest task of the page meanwhile. */
async function timed(work: () => Promise<unknown>): Promise<string> {
  let longest = 0
  const observer = new PerformanceObserver((tasks) => {
    longest = Math.max(longest, ...tasks.getEntries().map((task) => task.duration))
  })
  observer.observe({ type: 'longtask' })
  const start = performance.now()
  await work()
  const took = performance.now() - start
  await sleep(50)
  observer.disconnect()
  return `${Math.round(took)} ms, longest task ${longest ? `${Math.round(longest)} ms` : 'under 50 ms'}`
}

export default {
  title: `Records client: ${COUNT} records with thumbnails, 100 a page`,
  async run() {
    const answer = await manyRecords(COUNT)
    const requests = { pages: 0, deltas: 0 }
    answerRecordRequests((url) => {
      if (url.pathname.endsWith('/docs')) requests[url.searchParams.has('u_at__gt') ? 'deltas' : 'pages']++
      return answer(url)
    })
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
    const thumbnails = await timed(async () => {
      for (;;) {
        if (stored >= COUNT) return
        await sleep(20)
      }
    })
    await list()
    const cached = await timed(list)
    for (let index = 0; index < COUNT; index++) releaseThumbnailUrl(`record-${index}`)
    const afterReload = await timed(list)
    const clearing = await timed(() => client.clearDbForBid(scope.bid))

    return [
      { what: 'cold opening', measured: cold },
      {
        what: 'its requests',
        measured: `${requests.pages} pages, ${requests.deltas} for changes`,
        target: '20 pages',
      },
      { what: 'thumbnails, in the background', measured: thumbnails },
      { what: 'cached list', measured: cached, target: 'under 200 ms' },
      { what: 'cached list, first in a page', measured: afterReload },
      { what: 'clearing the workspace', measured: clearing, target: 'under 1 s' },
    ]
  },
} satisfies Bench
