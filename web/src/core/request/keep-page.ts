import { addLocalDataCleaner } from './local-data'

let running = 0

function stayWhileRunning(event: Event): void {
  if (running) event.preventDefault()
}
window.addEventListener('beforeunload', stayWhileRunning)
addLocalDataCleaner(() => window.removeEventListener('beforeunload', stayWhileRunning))

/**
 * For work that would be aborted with the page, such as a publish. A quit and a logout wait for it, and the doctor is
 * asked if it takes long.
 */
export async function keepPageDuring<T>(work: () => Promise<T>): Promise<T> {
  running++
  try {
    return await work()
  } finally {
    running--
  }
}
