import { sleep } from '@common/sleep.ts'

const RETRY_MS = 1000

/**
 * Opens the default microphone in place of one that was unplugged, or may no longer be used. While that fails, the
 * recording is silent: `onChange` says so at once, and again when a microphone is back. Resolves to null once the
 * recording does not need it any more.
 */
export async function replaceMicrophone({
  open,
  isNeeded,
  onChange,
}: {
  open: () => Promise<MediaStream>
  isNeeded: () => boolean
  onChange: (isConnected: boolean) => void
}): Promise<MediaStream | null> {
  let isLost = false
  while (isNeeded()) {
    try {
      const stream = await open()
      if (isLost) onChange(true)
      return stream
    } catch (error) {
      if (!isNeeded()) return null
      if (!isLost) {
        console.error('The microphone was lost, and no other could be opened:', error)
        onChange(false)
      }
      isLost = true
    }
    await sleep(RETRY_MS)
  }
  return null
}
