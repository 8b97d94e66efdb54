import { Listeners } from '@common/listeners.ts'
import { getStorage } from '@/core/platform'
import { stopPersistingStore, useAppStore } from '@/core/store'
import { resetTelemetry } from '@/core/telemetry'

/**
 * Told when the signed-in doctor's data must leave the page, with the workspace id: features clear here what they
 * keep in databases or memory of their own.
 */
export const localDataCleared = new Listeners<[workspaceId: string | undefined]>((error) =>
  console.error("A feature could not clear the doctor's data:", error),
)

const PATIENT_DIRECTORY_DATABASE = 'MorvaneProfilesDB'
const AUDIO_DATABASE = 'ScribeAudioChunksDB'

let holdsUnsentAudio: () => boolean | Promise<boolean> = () => false

/**
 * The recording engine says here whether the page's audio database holds audio that the service does not have yet.
 * That outlives a sign-out; the engine gives it to nobody but the doctor who recorded it.
 */
export function setUnsentAudioCheck(check: () => boolean | Promise<boolean>): void {
  holdsUnsentAudio = check
}

/** Clears what a signed-in doctor leaves in the page, so that nothing of it reaches the next one. */
export function clearLocalUserData(): void {
  const steps: (() => unknown)[] = [
    stopPersistingStore,
    () => localDataCleared.emit(useAppStore.getState().loggedInUserDetails?.['b-id']),
    resetTelemetry,
    () => {
      const store = useAppStore.getState()
      store.clearStore()
      store.clearOnboardingState()
      store.setSelectedMicrophone(null)
    },
    () => getStorage().local.clear(),
    () => getStorage().session.clear(),
    () => indexedDB.deleteDatabase(PATIENT_DIRECTORY_DATABASE),
    deleteSentAudio,
  ]
  for (const step of steps) {
    // What one step can't clear must not keep the others from clearing theirs.
    void (async () => step())().catch((error: unknown) =>
      console.error("Clearing the doctor's data failed:", error),
    )
  }
}

async function deleteSentAudio(): Promise<void> {
  // Whoever can't tell whether audio is missing at the service must not delete it.
  const unsent = await Promise.resolve(holdsUnsentAudio()).catch(() => true)
  if (!unsent) indexedDB.deleteDatabase(AUDIO_DATABASE)
}
