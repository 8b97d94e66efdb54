/**
 * Measures how long something has been waited for. Every call returns the total so far, in ms. What passed since the call
 * before counts as at most `longestStepMs`, and never backwards: the computer may have slept, or changed its clock.
 */
export function countWaiting(longestStepMs: number): () => number {
  let total = 0
  let last = Date.now()
  return () => {
    const now = Date.now()
    total += Math.min(Math.max(0, now - last), longestStepMs)
    last = now
    return total
  }
}
