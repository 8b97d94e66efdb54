const AWAY_MS = 60_000

/**
 * Calls back when the user returns to the page. The desktop host keeps its pages "visible" in the background, so only the
 * focus tells there. If the window kept that while nobody was at the computer, the first input tells. With
 * `onlyAfterMinute`, a short look at another window is no absence.
 */
export function onPageReturn(handler: () => void, onlyAfterMinute = false): () => void {
  let lastInputAt = Date.now()
  const wasAway = () => {
    const awayMs = Date.now() - lastInputAt
    lastInputAt = Date.now()
    return awayMs >= AWAY_MS
  }
  const onInput = () => {
    if (wasAway()) handler()
  }
  const onReturn = () => {
    if (document.visibilityState !== 'visible') return
    if (wasAway() || !onlyAfterMinute) handler()
  }
  const inputs = ['pointermove', 'pointerdown', 'keydown']
  for (const type of inputs) window.addEventListener(type, onInput, true)
  document.addEventListener('visibilitychange', onReturn)
  window.addEventListener('focus', onReturn)
  return () => {
    for (const type of inputs) window.removeEventListener(type, onInput, true)
    document.removeEventListener('visibilitychange', onReturn)
    window.removeEventListener('focus', onReturn)
  }
}
