import { getPlatform } from '@/core/platform'
import { chosenMicrophone } from './chosen-microphone'

const problems: Record<string, string> = {
  NotFoundError: 'No microphone was found. Connect one and try again.',
  NotReadableError: 'The microphone could not be opened. Close other programs that use it and try again.',
  NotAllowedError: 'Microphone access blocked. Allow it in system settings to record.',
}

/** Why the chosen microphone can't be opened, as a message; null if it can, or the cause is unknown. */
export async function microphoneProblem(): Promise<string | null> {
  const { audioCapture } = getPlatform()
  try {
    audioCapture.stop(await audioCapture.start({ deviceId: chosenMicrophone()?.deviceId }))
    return null
  } catch (error) {
    return problems[(error as Error).name] ?? null
  }
}
