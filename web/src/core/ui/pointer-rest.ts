const REST_MS = 500

let lastPointerAt = -Infinity
const notePointer = () => {
  lastPointerAt = performance.now()
}
for (const type of ['mousemove', 'mousedown', 'mouseup', 'wheel'])
  document.addEventListener(type, notePointer, { capture: true, passive: true })

/**
 * Resolves once the pointer rests. What appears by itself moves the lines below it: the doctor, on the way to one of those,
 * would add a suggested medicine, or open the card of another patient.
 */
export const pointerRest = () =>
  new Promise<void>((resolve) => {
    const check = () => {
      const wait = lastPointerAt + REST_MS - performance.now()
      if (wait > 0) setTimeout(check, wait)
      else resolve()
    }
    check()
  })
