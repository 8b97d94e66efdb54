/*
 * Shows one fact at a time and moves on by timer, arrow or dot. All three go through `select`,
 * which updates the dots at once but swaps the text only after the old one has faded. The interval
 * runs until `stop` is called, so whoever removes the card has to call it. There must be at least
 * one fact.
 */
import { drawing, h } from './dom.ts'
import { icon } from './drawings.ts'
import { facts } from './facts.ts'

const shownMs = 5000
const fadeMs = 200
const visibleDots = 5

/** A carousel of facts with arrows and dots. Returns the card and a function that stops its timers. */
export function factCard(): { element: HTMLElement; stop: () => void } {
  let selected = 0
  let fade: number | undefined

  const content = h('div', { class: 'fact' })
  const dots = h('div', { class: 'dots' })

  function select(index: number): void {
    // Adding the length wraps a step back from the first fact: with 8 facts, -1 becomes 7.
    selected = (index + facts.length) % facts.length
    showDots()
    content.classList.add('leaving')
    // Quick clicks share one fade: `showFact` runs once, after the last click, and reads
    // `selected` then.
    clearTimeout(fade)
    fade = window.setTimeout(showFact, fadeMs)
  }

  function showFact(): void {
    const { topic, sentence, icon: strokes } = facts[selected]!
    content.replaceChildren(icon(strokes), h('div', {}, h('strong', {}, topic), h('p', {}, sentence)))
    content.classList.remove('leaving')
  }

  function showDots(): void {
    // Read before the buttons are replaced, since removing the focused one drops the keyboard
    // focus.
    const hadFocus = dots.contains(document.activeElement)
    dots.replaceChildren(
      ...dotsAround(selected, facts.length).map((index) =>
        h('button', {
          type: 'button',
          class: 'dot',
          'aria-label': `${index + 1} of ${facts.length}: ${facts[index]!.topic}`,
          'aria-current': index === selected && 'true',
          onclick: () => select(index),
        }),
      ),
    )
    // Matches only the selected dot, as `h` leaves out attributes that are false.
    if (hadFocus) dots.querySelector<HTMLElement>('[aria-current]')?.focus()
  }

  const arrow = (label: string, path: string, step: number) =>
    h(
      'button',
      { type: 'button', class: 'arrow-button', 'aria-label': label, onclick: () => select(selected + step) },
      drawing(`<svg class="icon" viewBox="0 0 24 24" aria-hidden="true"><path d="${path}"/></svg>`),
    )

  showFact()
  showDots()
  const timer = setInterval(() => select(selected + 1), shownMs)
  return {
    element: h(
      'section',
      { class: 'fact-card', 'aria-label': 'About NalvoScribe' },
      content,
      h(
        'div',
        { class: 'fact-steps' },
        arrow('Previous', 'm14 7-5 5 5 5', -1),
        dots,
        arrow('Next', 'm10 7 5 5-5 5', 1),
      ),
    ),
    stop() {
      clearInterval(timer)
      clearTimeout(fade)
    },
  }
}

/** The entries that have a dot: the selected one in the middle, where there are enough on both sides. */
export function dotsAround(selected: number, count: number): number[] {
  // With 12 facts, selecting 6 gives 4 to 8, and selecting 11 gives 7 to 11. With 3 facts the
  // outer `max` lifts the negative start to 0.
  const first = Math.max(0, Math.min(selected - Math.floor(visibleDots / 2), count - visibleDots))
  return Array.from({ length: Math.min(visibleDots, count) }, (_, i) => first + i)
}
