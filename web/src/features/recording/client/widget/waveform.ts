/**
 * Draws a row of SVG bars and moves them along a sine wave. The constructor sets a still row,
 * dimmer when running than when paused, and `animate` then redraws it once per frame, rescheduling
 * itself until `stop` cancels the pending frame. `frame` holds one id, so start the loop once per
 * `stop`.
 */
const svg = 'http://www.w3.org/2000/svg'
const height = 28

/** A decorative "recording" animation. It does not follow the audio level. */
export class Waveform {
  readonly element: SVGSVGElement
  private readonly bars: SVGRectElement[]
  private frame = 0

  constructor(count: number, paused: boolean) {
    this.element = document.createElementNS(svg, 'svg')
    // Each bar is 3 wide in a step of 5, and the last needs no gap: 4 bars give 18.
    this.element.setAttribute('width', String(5 * count - 2))
    this.element.setAttribute('height', String(height))
    this.element.setAttribute('aria-hidden', 'true')
    this.element.classList.add('waveform')
    this.bars = Array.from({ length: count }, (_, index) => {
      const bar = document.createElementNS(svg, 'rect')
      for (const [name, value] of Object.entries({ x: 5 * index, width: 3, rx: 1.5 }))
        bar.setAttribute(name, String(value))
      setBar(bar, 0.4, paused ? 0.55 : 0.35)
      return bar
    })
    this.element.append(...this.bars)
  }

  animate(): void {
    const seconds = performance.now() / 1000
    this.bars.forEach((bar, index) => {
      // Swings between 0.2 and 0.8. The 0.4 per index shifts the phase, so the crest travels
      // leftwards.
      const wave = 0.3 * Math.sin(4 * seconds + 0.4 * index) + 0.5
      const level = Math.min(1, Math.max(0.15, wave))
      setBar(bar, level, 0.5 + 0.5 * level)
    })
    this.frame = requestAnimationFrame(() => this.animate())
  }

  stop(): void {
    cancelAnimationFrame(this.frame)
  }
}

function setBar(bar: SVGRectElement, level: number, opacity: number): void {
  bar.setAttribute('height', (height * level).toFixed(1))
  // Centres the bar: level 0.4 gives height 11.2 and y 8.4.
  bar.setAttribute('y', ((height * (1 - level)) / 2).toFixed(1))
  bar.setAttribute('opacity', opacity.toFixed(2))
}
