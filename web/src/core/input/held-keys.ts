/** The nearest text of several lines, or the nearest island of controls within one. */
const LINES = 'textarea, [contenteditable]'

function addsText(key: string, target: EventTarget | null): boolean {
  if (!(target instanceof Element)) return false
  const lines = target.closest(LINES)
  const isInLines = lines !== null && lines.getAttribute('contenteditable') !== 'false'
  return isInLines || (key === ' ' && target.matches('input'))
}

/**
 * A held Enter or space bar presses again and again, and each press can bring another control under it. So only the first
 * press reaches the controls.
 */
export function ignoreHeldKeys(): void {
  window.addEventListener(
    'keydown',
    (event) => {
      if (!event.repeat || !['Enter', ' '].includes(event.key) || addsText(event.key, event.target)) return
      event.preventDefault()
      event.stopPropagation()
    },
    true,
  )
}
