import '@fontsource-variable/inter'
import { createRoot } from 'react-dom/client'
import { MemoryRouter } from 'react-router'
import { sleep } from '@common/sleep.ts'
import { everyKindSections } from '@services/sample/every-kind-note.ts'
import { PlatformProvider } from '@/core/platform/react'
import { QueryClientRoot } from '@/core/startup'
import { changeSession, storeNow, useAppStore, type SessionDocument } from '@/core/store'
import '@/core/ui/theme/theme.css'
import { buildPrintHtml, captureRenderedNote } from '@/features/note/print'
import { sectionsToDocument, type NoteSection } from '@/features/note/sections'
import { configureSDK } from '@/features/recording/engine'
import { SessionWorkspace } from '@/features/session/workspace/session-workspace'
import { note } from '@/features/session/session.testing'
import type { BenchRow } from './bench'
import type { RendersDuring } from './count-renders'
import { until } from './until'

const store = useAppStore.getState
const numbers = (count: number) => Array.from({ length: count }, (_, index) => index)
const percentile = (times: number[], share: number) =>
  times.toSorted((a, b) => a - b)[Math.floor(times.length * share)]!
const spread = (times: number[]) =>
  `median ${percentile(times, 0.5).toFixed(1)} ms, 95th percentile ${percentile(times, 0.95).toFixed(1)} ms`
const button = (name: string) =>
  [...document.querySelectorAll('button')].find((one) => (one.ariaLabel ?? one.textContent) === name)!

/** The sample's sections of every kind, repeated. */
function noteOf(sectionCount: number) {
  const sections = numbers(sectionCount).map((order) => ({
    ...everyKindSections[order % everyKindSections.length],
    key: `section-${order}`,
    order,
  }))
  return sectionsToDocument({ sections: sections as NoteSection[] })
}

/** The services answer at once. */
function answerRequests(): void {
  window.fetch = async (request) => {
    const url = request instanceof Request ? request.url : request.toString()
    const id = /\/documents\/([\w-]+)$/.exec(url)?.[1]
    return Response.json({
      data: id ? { tiptap_json: noteOf(id === 'long' ? 60 : everyKindSections.length) } : {},
    })
  }
  configureSDK()
}

const root = createRoot(document.body.appendChild(document.createElement('div')))

async function showSession(sessionId: string, noteIds: string[]): Promise<void> {
  store().setSessionV2Content(sessionId, { phase: 'output', documents: noteIds.map((id) => note(id)) })
  root.render(
    <PlatformProvider>
      <QueryClientRoot>
        <MemoryRouter>
          <div className="flex h-dvh flex-col">
            <SessionWorkspace key={sessionId} sessionId={sessionId} />
          </div>
        </MemoryRouter>
      </QueryClientRoot>
    </PlatformProvider>,
  )
  for (const id of noteIds) {
    await until(() => button(id))
    button(id).click()
    await until(() => document.querySelector(`[data-note-id="${id}"] .medication-row`))
  }
  await sleep(1000)
}

/** From the start of a frame until the work's result is painted. */
async function timeToPaint(work: () => void): Promise<number> {
  await new Promise(requestAnimationFrame)
  const start = performance.now()
  work()
  await sleep(0)
  return performance.now() - start
}

function timeOf(work: () => unknown): number {
  const start = performance.now()
  work()
  return performance.now() - start
}

async function tenNotes(rendersDuring: RendersDuring): Promise<BenchRow[]> {
  const ids = numbers(10).map((number) => `note-${number}`)
  await showSession('ten', ids)
  const switches: number[] = []
  for (const number of numbers(60))
    switches.push(await timeToPaint(() => button(ids[(number * 3) % 10]!).click()))

  changeSession('ten', { phase: 'recording' })
  await sleep(1000)
  const rendered = await rendersDuring(async () => {
    for (const frame of numbers(160)) {
      changeSession('ten', {
        session_duration: frame / 16,
        audio_amplitudes: [frame],
        is_speaking: frame % 20 < 10,
      })
      await sleep(1000 / 16)
    }
  })
  return [
    {
      what: 'switching among ten mounted notes',
      measured: spread(switches),
      target: '95th percentile under 100 ms',
    },
    { what: 'renders in 10 s of recording', measured: String(rendered.length), target: '0' },
  ]
}

function busyDay(): BenchRow[] {
  const text = (id: string, length: number, more: Partial<SessionDocument> = {}) =>
    note(id, { content: 'x'.repeat(length), get_url: `https://storage.test/?${'s'.repeat(1500)}`, ...more })
  for (const number of numbers(150))
    store().setSessionV2Content(`day-${number}`, {
      phase: 'output',
      transcript: [text(`t${number}`, 20_000, { document_type: 'transcript' })],
      documents: [text(`a${number}`, 5000), text(`b${number}`, 5000)],
    })
  const writes = numbers(20).map((number) => {
    changeSession('day-0', { session_duration: number + 1 })
    return timeOf(storeNow)
  })
  const millions = (length: number) => `${(length / 1e6).toFixed(2)} million`
  const stored = sessionStorage.getItem('nalvoscribe-ai-store')?.length ?? 0
  const whole = JSON.stringify(store().sessionV2ContentById).length
  return [
    {
      what: 'characters stored for 150 sessions',
      measured: `${millions(stored)} of ${millions(whole)}`,
      target: 'well under 5 million',
    },
    { what: 'storing them, at most once a second', measured: spread(writes), target: 'under 16 ms' },
  ]
}

async function longNote(): Promise<BenchRow[]> {
  await showSession('print', ['long'])
  const rows = [false, true].map((compact) => ({
    what: `print HTML of 60 sections, ${compact ? 'compact' : 'standard'}`,
    measured: spread(
      numbers(20).map(() => timeOf(() => buildPrintHtml(captureRenderedNote()!, {}, '', 'print', compact))),
    ),
    target: 'under 100 ms',
  }))
  const previews: number[] = []
  for (let run = 0; run < 5; run++) {
    const start = performance.now()
    button('Review & publish').click()
    await until(() => document.querySelector(':not(.opacity-0) > [title="Document preview"]'))
    await timeToPaint(() => {})
    previews.push(performance.now() - start)
    button('Close').click()
    await sleep(500)
  }
  return [
    ...rows,
    { what: 'from the click to its visible preview', measured: spread(previews), target: 'under 500 ms' },
  ]
}

export async function measureWorkspace(rendersDuring: RendersDuring): Promise<BenchRow[]> {
  answerRequests()
  return [...(await tenNotes(rendersDuring)), ...(await longNote()), ...busyDay()]
}
