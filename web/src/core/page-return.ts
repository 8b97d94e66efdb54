/**
 * Calls back when the user returns to the page. The desktop host keeps its pages "visible" in the background, so only the
 * focus tells there.
 */
export function onPageReturn(handler: () => void): () => void {
  const listener = () => {
    if (document.visibilityState === 'visible') handler()
  }
  document.addEventListener('visibilitychange', listener)
  window.addEventListener('focus', listener)
  return () => {
    document.removeEventListener('visibilitychange', listener)
    window.removeEventListener('focus', listener)
  }
}
