/*
 * Builds the widget's views and keeps no state of its own: `pillView` makes the pill for a state,
 * and `resultsView` the panel that is shown with it. Clicks on the pill's buttons go straight to
 * the actions passed in, and a change of state means building a new pill. What changes within a
 * pill, the time and the waveform, is handed back to the caller in `PillView`.
 */
import { button, element, icon } from './dom'
import type { SessionResults } from './session-notes'
import type { WidgetState } from './state-machine'
import { Waveform } from './waveform'

export type WidgetActions = Record<'pause' | 'resume' | 'stop' | 'close' | 'retry', () => void>

/**
 * `time` is used for 'recording' and 'paused', `error` for 'error'.
 */
export interface PillDetails {
  time?: string
  error?: string
}

/**
 * `waveform` and `time` are set only for 'recording' and 'paused'.
 */
export interface PillView {
  element: HTMLElement
  waveform?: Waveform
  time?: HTMLElement
}

export function pillView(
  state: Exclude<WidgetState, 'collapsed'>,
  details: PillDetails,
  options: { orientation: 'horizontal' | 'vertical'; actions: WidgetActions },
): PillView {
  const { actions, orientation } = options
  const pill = (...children: Node[]) => element('div', { class: `pill ${state}` }, ...children)
  const close = () => button('Close', icon('close'), 'round quiet', actions.close)
  const status = (text: string) => element('span', { class: 'text', role: 'status' }, text)

  // This pill has no buttons, so the user can't close it before the processing has succeeded or
  // failed.
  if (state === 'processing')
    return {
      element: pill(
        element('span', { class: 'spinner', 'aria-hidden': 'true' }),
        status('Processing notes...'),
      ),
    }
  if (state === 'done') return { element: pill(icon('check'), status('Notes ready'), close()) }
  if (state === 'error') {
    // `||` instead of `??`, so that an empty message gets the fallback too. The stylesheet cuts
    // the message after two lines, and the title keeps the full text.
    const message = details.error || 'Something went wrong'
    return {
      element: pill(
        icon('warning'),
        element('span', { class: 'message', role: 'alert', title: message }, message),
        button('Retry', 'Retry', 'action', actions.retry),
        close(),
      ),
    }
  }
  // Only 'recording' and 'paused' get this far, and they share one layout.
  const waveform = new Waveform(orientation === 'vertical' ? 14 : 20, state === 'paused')
  const time = element('span', { class: 'time', role: 'timer' }, details.time ?? '0:00')
  const toggle =
    state === 'recording'
      ? button('Pause recording', icon('pause'), 'round', actions.pause)
      : button('Resume recording', icon('play'), 'round', actions.resume)
  const stop = button('Stop recording', icon('stop'), 'round end', actions.stop)
  const view = pill(waveform.element, time, toggle, stop)
  view.classList.add(orientation)
  return { element: view, waveform, time }
}

/** A session's results: the transcript, the notes, or both in tabs. Null when there is neither. */
export function resultsView({ transcript, notesHtml }: SessionResults): HTMLElement | null {
  // The order matters: the first entry is the tab that is open at the start.
  const bodies: [name: string, body: HTMLElement][] = []
  if (transcript) bodies.push(['Transcript', bodyView('transcript')])
  if (notesHtml) bodies.push(['Notes', bodyView('notes')])
  for (const [name, body] of bodies) {
    // The notes are HTML that `toSafeHtml` has put through DOMPurify. The transcript is plain text
    // and goes in as such, so a '<' in it shows up as a character.
    if (name === 'Notes') body.innerHTML = notesHtml!
    else body.textContent = transcript
  }
  if (!bodies.length) return null
  const bar = element('div', { class: 'bar' })
  // A single body needs no tabs and stays visible.
  const tabs = bodies.length > 1 ? [tabsView(bodies)] : []
  return element('div', { class: 'panel' }, bar, ...tabs, ...bodies.map(([, body]) => body))
}

/** The body is scrollable and selectable, so it doesn't start a drag. */
const bodyView = (kind: string) =>
  element('div', { class: `body ${kind}`, tabindex: '0', 'data-no-drag': '' })

function tabsView(bodies: [name: string, body: HTMLElement][]): HTMLElement {
  // `choose` is declared only below, which works because the handler reads it on a click, after
  // this function has run.
  const tabs = bodies.map(([name]) => button(name, name, 'tab', () => choose(name)))
  const choose = (chosen: string) =>
    bodies.forEach(([name, body], index) => {
      // Each tab shares its index with its body, so one pass updates both.
      body.hidden = name !== chosen
      tabs[index]!.setAttribute('aria-selected', String(name === chosen))
    })
  for (const tab of tabs) tab.setAttribute('role', 'tab')
  for (const [name, body] of bodies) {
    body.setAttribute('role', 'tabpanel')
    body.setAttribute('aria-label', name)
  }
  // Without this first choice both bodies would be visible and no tab marked as selected.
  choose(bodies[0]![0])
  return element('div', { class: 'tabs', role: 'tablist' }, ...tabs)
}
