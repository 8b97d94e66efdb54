import { singleFlight } from '@common/single-flight.ts'
import { sleep } from '@common/sleep.ts'

/** The browser suspends a context when its audio device fails, and the rest of the consultation would go unrecorded. */
export function keepAudioRunning(context: AudioContext): void {
  const resume = singleFlight(async () => {
    while (context.state === 'suspended') {
      context.resume().catch(() => {})
      await sleep(500)
    }
  })
  context.addEventListener('statechange', () => void resume())
}
