/*
 * Mounts the session workspace over a `fetch` that answers from sample notes, and measures three
 * scenes: switching and recording with ten notes, printing a note of 60 sections, and storing a
 * day of 150 sessions. All use one store, and the first two one React root. `fetch` is replaced
 * before the first render, and the scenes run one after another, each leaving its sessions in the
 * store for the next.
 */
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
import { exactly, under } from './targets'
import { numbers, timeOf, timeToPaint, timesRow, until } from './timing'

const store = useAppStore.getState
/**
 * The `!` hides that the result is undefined while no such button exists; `showSession` relies on
 * that to wait for one.
 */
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
    // Matches only a URL that ends in a document's id: `/documents/long` gives 60 sections, and
    // `/documents/note-3` gives each sample section once.
    const id = /\/documents\/([\w-]+)$/.exec(url)?.[1]
    return Response.json({
      data: id ? { tiptap_json: noteOf(id === 'long' ? 60 : everyKindSections.length) } : {},
    })
  }
  configureSDK()
}

const root = createRoot(document.body.appendChild(document.createElement('div')))

/**
 * Clicks each note in turn and waits for its rows, so that all have been opened before anything is
 * timed. The `key` gives each session a new workspace.
 */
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

async function tenNotes(rendersDuring: RendersDuring): Promise<BenchRow[]> {
  const ids = numbers(10).map((number) => `note-${number}`)
  await showSession('ten', ids)
  const switches: number[] = []
  // Steps of three visit 0, 3, 6, 9, 2, 5, 8, 1, 4, 7 and start again, so no click lands on the
  // note already shown; `showSession` ended on note 9.
  for (const number of numbers(60))
    switches.push(await timeToPaint(() => button(ids[(number * 3) % 10]!).click()))

  changeSession('ten', { phase: 'recording' })
  // Renders that the change of phase causes should be over before the counting starts.
  await sleep(1000)
  const rendered = await rendersDuring(async () => {
    // 160 changes, 62.5 ms apart, make the 10 seconds. `is_speaking` flips after every ten.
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
    timesRow('switching among ten mounted notes', switches, 100),
    {
      what: 'renders in 10 s of recording',
      measured: String(rendered.length),
      target: exactly(0, '', rendered.length),
    },
  ]
}

function busyDay(): BenchRow[] {
  // A session gets 20,000 + 5000 + 5000 characters of content, so 150 hold 4.5 million, not
  // counting their long links.
  const text = (id: string, length: number, more: Partial<SessionDocument> = {}) =>
    note(id, { content: 'x'.repeat(length), get_url: `https://storage.test/?${'s'.repeat(1500)}`, ...more })
  for (const number of numbers(150))
    store().setSessionV2Content(`day-${number}`, {
      phase: 'output',
      transcript: [text(`t${number}`, 20_000, { document_type: 'transcript' })],
      documents: [text(`a${number}`, 5000), text(`b${number}`, 5000)],
    })
  const writes = numbers(200).map((number) => {
    // A new duration each time gives `storeNow` a change to write. Making the change is not timed.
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
      target: under(1, 'million, a fifth of the storage', stored / 1e6),
    },
    timesRow('storing them, at most once a second', writes, 16),
  ]
}

async function longNote(): Promise<BenchRow[]> {
  await showSession('print', ['long'])
  const rows = [false, true].map((compact) =>
    timesRow(
      `print HTML of 60 sections, ${compact ? 'compact' : 'standard'}`,
      numbers(20).map(() => timeOf(() => buildPrintHtml(captureRenderedNote()!, {}, '', 'print', compact))),
      100,
    ),
  )
  // Of five times, the 95th percentile is the one at index floor(4.75) = 4, the slowest, so a
  // single slow preview misses the target.
  const previews: number[] = []
  for (let run = 0; run < 5; run++) {
    const start = performance.now()
    button('Review & publish').click()
    await until(() => document.querySelector(':not(.opacity-0) > [title="Document preview"]'))
    // The empty work adds the wait until the visible preview is painted.
    await timeToPaint(() => {})
    previews.push(performance.now() - start)
    button('Close').click()
    // Without a pause, the next `until` could be met by the preview that is just closing.
    await sleep(500)
  }
  return [...rows, timesRow('from the click to its visible preview', previews, 500)]
}

export async function measureWorkspace(rendersDuring: RendersDuring): Promise<BenchRow[]> {
  answerRequests()
  return [...(await tenNotes(rendersDuring)), ...(await longNote()), ...busyDay()]
}
