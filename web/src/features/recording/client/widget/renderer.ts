/*
 * Draws the current view into a shadow root whose host element is appended to the page's body.
 * Each render empties the container through `clear`, which also stops the old waveform and drag
 * listeners, and then `show` inserts the new view. The container itself stays, so a place the user
 * dragged it to carries over. Between renders, `updateTimer` changes the time's text and does
 * nothing in views without one.
 */
import { element } from './dom'
import { keepInWindow, makeDraggable } from './drag'
import type { SessionResults } from './session-notes'
import type { WidgetState } from './state-machine'
import { widgetStyles } from './styles'
import type { WidgetPosition } from './types'
import { pillView, resultsView, type PillDetails, type PillView, type WidgetActions } from './views'

interface RendererOptions {
  zIndex: number
  position: WidgetPosition
  orientation: 'horizontal' | 'vertical'
  actions: WidgetActions
}

const tagName = 'nalvo-scribe-widget'

/** Renders the widget on top of the page, isolated from the page's styles. */
export class WidgetRenderer {
  private readonly options: RendererOptions
  private readonly host: HTMLElement
  private readonly root: ShadowRoot
  private readonly container = element('div', { class: 'widget', hidden: '' })
  private pill: PillView | null = null
  private stopDragging: (() => void) | null = null

  constructor(options: RendererOptions) {
    this.options = options
    // A tag name can be defined only once per page and a second `define` throws, so later widgets
    // reuse the first definition.
    if (!customElements.get(tagName)) customElements.define(tagName, class extends HTMLElement {})
    this.host = document.createElement(tagName)
    // A closed root can't be reached through `host.shadowRoot`, hence the reference kept here.
    this.root = this.host.attachShadow({ mode: 'closed' })
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(widgetStyles)
    this.root.adoptedStyleSheets = [sheet]
    this.root.append(this.container)
    this.container.style.zIndex = String(options.zIndex)
    this.place(options.position)
    document.body.append(this.host)
  }

  renderState(state: WidgetState, details: PillDetails = {}): void {
    const hadFocus = this.clear()
    if (state === 'collapsed') return
    this.pill = pillView(state, details, this.options)
    this.show([this.pill.element], this.pill.element, hadFocus)
    if (state === 'recording') this.pill.waveform?.animate()
  }

  renderDoneExpanded(results: SessionResults): void {
    const hadFocus = this.clear()
    this.pill = pillView('done', {}, this.options)
    const panel = resultsView(results)
    // The whole container is the handle here, so the panel's bar starts a drag as well as the
    // pill.
    this.show([...(panel ? [panel] : []), this.pill.element], this.container, hadFocus)
  }

  updateTimer(text: string): void {
    if (this.pill?.time) this.pill.time.textContent = text
  }

  destroy(): void {
    this.clear()
    this.host.remove()
  }

  private show(views: HTMLElement[], handle: HTMLElement, takeFocus: boolean): void {
    this.container.append(...views)
    this.container.hidden = false
    // Measures the container, so it needs the new views inserted and visible.
    keepInWindow(this.container)
    this.stopDragging = makeDraggable(this.container, handle)
    // Keeps the keyboard focus in the widget when its view changes.
    if (takeFocus) this.container.querySelector('button')?.focus()
  }

  /** Empties the view, and returns whether it had the keyboard focus. */
  private clear(): boolean {
    // Read before the children are replaced, since removing the focused button also takes its
    // focus away.
    const hadFocus = this.root.activeElement !== null
    this.pill?.waveform?.stop()
    this.pill = null
    this.stopDragging?.()
    this.stopDragging = null
    this.container.replaceChildren()
    this.container.hidden = true
    return hadFocus
  }

  private place({ top, bottom, left, right }: WidgetPosition): void {
    const { style } = this.container
    // The stylesheet anchors the container at the bottom right, so a `top` or `left` must release
    // the opposite edge. `{ top: 10 }` gives top 10px and bottom auto, while right stays at 20px.
    if (top !== undefined) Object.assign(style, { top: `${top}px`, bottom: 'auto' })
    if (bottom !== undefined) style.bottom = `${bottom}px`
    if (left !== undefined) Object.assign(style, { left: `${left}px`, right: 'auto' })
    if (right !== undefined) style.right = `${right}px`
  }
}
