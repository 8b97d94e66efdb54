import {
  clearMeasuredWidths,
  columnGridTemplate,
  fitColumnWidths,
  MIN_COLUMN_WIDTH_PX,
  setMeasuredWidths,
  type ColumnWidths,
} from './column-widths'
import { findCutColumn } from './cut-column'

interface LayoutInput {
  tableId: string
  keys: readonly string[]
  stored: ColumnWidths
}

const MAX_PINNED_SHARE = 0.6

export const cellsOfColumn = (scroller: Element, selector: string, key: string) =>
  [...scroller.querySelectorAll<HTMLElement>(selector)].filter((cell) => cell.dataset.colKey === key)

/**
 * Fits a table's columns to its scroller. It writes the grid's template straight into the style, and takes sizes from
 * an observer, so that neither a resize drag nor opening a long note renders or measures anything.
 */
export class TableLayout {
  private scroller: HTMLElement | null = null
  private input: LayoutInput = { tableId: '', keys: [], stored: {} }
  private scrollerWidth = 0
  private actionsWidth = 0
  private pinnedWidth = 0
  private fitted: ColumnWidths = {}
  private preview: ColumnWidths | undefined
  private template = ''
  private stopResize: (() => void) | undefined

  /** The scroller's ref. */
  readonly attach = (scroller: HTMLElement | null) => {
    if (!scroller) return
    this.scroller = scroller
    // The gauges have no height. The real boxes get taller when columns change, which would notify in a loop.
    const scrollerGauge = scroller.querySelector('[data-scroller-gauge]')!
    const observer = new ResizeObserver((entries) => {
      for (const { target, contentRect } of entries) {
        if (target === scrollerGauge) this.scrollerWidth = Math.floor(contentRect.width)
        else this.actionsWidth = Math.ceil(contentRect.width)
      }
      this.fit()
    })
    observer.observe(scrollerGauge)
    observer.observe(scroller.querySelector('[data-actions-gauge]')!)
    const listening = new AbortController()
    const { signal } = listening
    const markScrolled = () => {
      scroller.classList.toggle('is-scrolled', scroller.scrollLeft > 0)
      this.dimCutColumn(scroller)
    }
    scroller.addEventListener('scroll', markScrolled, { passive: true, signal })
    const showColumnInUse = ({ target }: Event) => this.showColumn(scroller, target)
    for (const type of ['click', 'keyup']) scroller.addEventListener(type, showColumnInUse, { signal })
    return () => {
      observer.disconnect()
      listening.abort()
      this.stopResize?.()
      this.withdrawWidths()
      this.scroller = null
    }
  }

  update(input: LayoutInput): void {
    const previous = this.input
    if (input.tableId !== previous.tableId) this.withdrawWidths()
    this.input = input
    this.fit()
    const added = input.keys.find((key) => !previous.keys.includes(key))
    if (added !== undefined && this.scrollerWidth) this.reveal(added)
  }

  headerCell(key: string): HTMLElement | undefined {
    return this.scroller ? cellsOfColumn(this.scroller, '[data-col-header-cell]', key)[0] : undefined
  }

  /**
   * Previews the column's width until the pointer is released. `onEnd` receives no widths when nothing was
   * changed.
   */
  startResize(key: string, startX: number, onEnd: (widths?: ColumnWidths) => void): void {
    const startWidth = this.headerCell(key)?.getBoundingClientRect().width ?? MIN_COLUMN_WIDTH_PX
    const widthsAt = (x: number) =>
      fitColumnWidths({
        keys: this.input.keys,
        stored: { ...this.fitted, [key]: Math.max(MIN_COLUMN_WIDTH_PX, Math.round(startWidth + x - startX)) },
        available: this.available,
        protectedKey: key,
      })
    let frame = 0
    const listening = new AbortController()
    const stop = (this.stopResize = () => {
      listening.abort()
      cancelAnimationFrame(frame)
      this.preview = undefined
    })
    const move = ({ clientX }: PointerEvent) => {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(() => {
        this.preview = widthsAt(clientX)
        this.fit()
      })
    }
    const end = ({ type, clientX }: PointerEvent) => {
      const widths = type === 'pointerup' && clientX !== startX ? widthsAt(clientX) : undefined
      stop()
      this.fit()
      onEnd(widths)
    }
    const { signal } = listening
    window.addEventListener('pointermove', move, { signal })
    window.addEventListener('pointerup', end, { signal })
    window.addEventListener('pointercancel', end, { signal })
  }

  private get available(): number {
    return Math.max(0, this.scrollerWidth - this.actionsWidth)
  }

  private fit(): void {
    const { scroller, input } = this
    if (!scroller) return
    let template = [...input.keys.map(() => 'minmax(0, 1fr)'), 'max-content'].join(' ')
    // A table in a hidden tab has no width, and may share its section key with the one on screen
    if (this.scrollerWidth) {
      this.fitted = fitColumnWidths({ ...input, available: this.available })
      setMeasuredWidths(input.tableId, this.fitted)
      const width = input.keys.reduce((sum, key) => sum + (this.fitted[key] ?? 0), 0)
      scroller.classList.toggle('is-overflowing', Math.round(width) > this.available)
      scroller.style.setProperty('--visible-width', `${this.scrollerWidth}px`)
      template = columnGridTemplate(input.keys, this.preview ?? this.fitted)
    }
    if (template === this.template) return
    const offset = scroller.classList.contains('is-scrolled') ? scroller.scrollLeft : 0
    scroller.style.gridTemplateColumns = this.template = template
    this.pinFirstColumn(scroller)
    if (!offset) return
    scroller.scrollLeft = offset
    this.dimCutColumn(scroller)
  }

  /** Dims what is left of a column whose start is scrolled away: a dose of "112.5 mcg" would read "2.5 mcg". */
  private dimCutColumn(scroller: HTMLElement): void {
    const width = findCutColumn(scroller, this.available, this.pinnedWidth)?.visible ?? 0
    scroller.parentElement?.style.setProperty('--cut-column', `${width}px`)
  }

  /** Scrolls back to the start of a column that is used. The browser does so only for a field that Tab reaches. */
  private showColumn(scroller: HTMLElement, target: EventTarget | null): void {
    if (!(target instanceof Element) || !scroller.classList.contains('is-scrolled')) return
    const key = target.closest<HTMLElement>('[data-col-key]')?.dataset.colKey
    const cut = findCutColumn(scroller, this.available, this.pinnedWidth)
    if (cut && cut.key === key) scroller.scrollLeft -= cut.hidden
  }

  /** A column that takes most of the width scrolls too, or it would cover the others. */
  private pinFirstColumn(scroller: HTMLElement): void {
    const width = (this.preview ?? this.fitted)[this.input.keys[0] ?? ''] ?? 0
    this.pinnedWidth = width <= this.available * MAX_PINNED_SHARE ? width : 0
    scroller.classList.toggle('has-pinned-column', this.pinnedWidth > 0)
    scroller.parentElement?.style.setProperty('--pinned-width', `${this.pinnedWidth}px`)
  }

  private withdrawWidths(): void {
    if (this.scrollerWidth) clearMeasuredWidths(this.input.tableId)
  }

  private reveal(key: string): void {
    const cell = this.headerCell(key)
    if (!cell || !this.scroller) return
    const box = cell.getBoundingClientRect()
    const { left } = this.scroller.getBoundingClientRect()
    const overflow = Math.max(0, box.right - left - this.available)
    const overhang = box.left - left - this.pinnedWidth
    const by = box.width > this.available - this.pinnedWidth || overhang < 0 ? overhang : overflow
    if (by) this.scroller.scrollBy({ left: by, behavior: 'smooth' })
    // A column that has a name was pasted, and the doctor may be typing elsewhere
    const name = cell.querySelector('textarea')
    if (!name?.value) name?.focus({ preventScroll: true })
  }
}
