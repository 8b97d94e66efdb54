/*
 * Measures two panels in one container: a list of 5000 vital readings, then a 60-page PDF in the
 * document viewer. The requests are answered in the page, so the times hold rendering and no
 * server. Both panels go through the same React root, so showing the viewer replaces the list, and
 * everything about the list must be read before that.
 */
import '@/core/ui/theme/theme.css'
import { pdfFile } from '@services/sample/records/files.ts'
import { createElement, type ReactNode } from 'react'
import { createRoot } from 'react-dom/client'
import {
  DocumentViewer,
  SdkProvider,
  SmartRecordsActionsContext,
  VitalHistoryPanel,
  type SdkProviderProps,
  type SmartRecordsActions,
} from '@/features/records/kit'
import type { Bench } from './bench'
import { answerRecordRequests } from './records-service'
import { exactly, onlyVisible } from './targets'
import { ms, nextFrame, timeRow } from './timing'

const READINGS = 5000
const PAGES = 60

const since = (start: number) => performance.now() - start

/**
 * Checks once a frame and has no time limit: a selector that never matches keeps the bench
 * waiting.
 */
async function shown(selector: string): Promise<void> {
  while (!document.querySelector(selector)) await nextFrame()
}

export default {
  title: 'Record panels',
  async run() {
    const vitals_info = Array.from({ length: READINGS }, (_, date) => ({
      date,
      val: date,
      display_time: 'Some day',
    }))
    // The order of the tests matters only for a path holding both parts, where the readings win.
    // Undefined hands a request on to the real fetch.
    answerRecordRequests(({ pathname }) => {
      if (pathname.includes('/parameters/')) return { vitals_info }
      const smart_report = { verified: [{ id: 'hb', name: 'Hb', nalvo_id: 'hb' }] }
      return pathname.includes('/docs/') ? { smart_report } : undefined
    })
    const panel = document.body.appendChild(document.createElement('div'))
    panel.style.cssText = 'display: flex; width: 1024px; height: 660px'
    const root = createRoot(panel)
    const actions = { hasCopyToNote: true } as SmartRecordsActions
    const patient = { config: {}, bid: 'bench', patientId: 'patient' } as SdkProviderProps
    const show = (content: ReactNode) =>
      root.render(
        createElement(
          SdkProvider,
          patient,
          createElement(SmartRecordsActionsContext, { value: actions }, content),
        ),
      )

    show(createElement(VitalHistoryPanel, { recordId: 'report', vitalId: 'hb' }))
    await shown('li [role=checkbox]')
    await nextFrame()
    const rows = panel.querySelectorAll('li').length
    // A set, so a row with several mutations counts once. The search starts at the target's
    // parent; a mutation with no row above it adds null, which counts as one entry too.
    const changedRows = new Set<Element | null | undefined>()
    new MutationObserver((changes) =>
      changes.forEach(({ target }) => changedRows.add(target.parentElement?.closest('li'))),
    ).observe(panel.querySelector('ul')!, { subtree: true, childList: true, attributes: true })
    const tickStart = performance.now()
    panel.querySelector<HTMLElement>('li [role=checkbox]')!.click()
    // React renders a click's update in a microtask queued during the click, so this continuation
    // runs after it and the time includes the render without the wait for a frame.
    await Promise.resolve()
    const tick = since(tickStart)
    await nextFrame()
    const changed = changedRows.size

    const lines = Array.from(
      { length: 34 },
      (_, line) => `Line ${line} of a report that fills its page with text`,
    )
    const { bytes } = pdfFile(Array.from({ length: PAGES }, () => lines))
    const url = URL.createObjectURL(new Blob([new Uint8Array(bytes)]))
    const pdfStart = performance.now()
    show(createElement(DocumentViewer, { files: [{ url, kind: 'pdf' }], title: 'Report', isHtml: false }))
    await shown('img[alt="Page 1"]')
    // An img element can exist before its picture is ready. Decoding ends the time at a page that
    // can be painted.
    await panel.querySelector('img')!.decode()
    const firstPage = since(pdfStart)
    await shown(`img[alt="Page ${PAGES}"]`)

    return [
      { what: `rows drawn of ${READINGS} readings`, measured: String(rows), target: onlyVisible(rows) },
      { what: 'a tick', measured: `${ms(tick)}, ${changed} row changed`, target: exactly(1, 'row', changed) },
      timeRow(`first page of ${PAGES}, with the renderer's load`, firstPage, 1000),
      timeRow('all pages', since(pdfStart)),
    ]
  },
} satisfies Bench
