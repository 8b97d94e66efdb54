import { withTimeLimit } from '@common/time-limit.ts'
import { getStorage } from '@/core/platform'
import { stopPersistingStore, useAppStore } from '@/core/store'
import { resetTelemetry } from '@/core/telemetry'
import { lastUser } from './last-user'

type Cleaner = (workspaceId: string | undefined) => void | Promise<void>

const cleaners: Cleaner[] = []

/** Features clear here what they keep of a workspace in databases or memory of their own, when the doctor leaves. */
export function addLocalDataCleaner(cleaner: Cleaner): void {
  cleaners.push(cleaner)
}

/** A database that does not answer must not keep a doctor signed in. */
const CLEARING_LIMIT_MS = 5000

const currentWorkspace = () => useAppStore.getState().loggedInUserDetails?.['b-id']
/** The next doctor's configuration may have replaced it before the page finds out that the doctor has changed. */
const restoredWorkspace = currentWorkspace()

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

/**
 * Clears what a signed-in doctor leaves in the page, so that nothing of it reaches the next one. Store and storage are
 * cleared at once. Wait for the rest before leaving the page, which would undo what a database has not finished.
 * It never fails.
 */
export async function clearLocalUserData(): Promise<void> {
  const workspaces = Array.from(
    new Set([
      restoredWorkspace ?? currentWorkspace(),
      currentWorkspace(),
      ...(lastUser()?.workspaceIds ?? []),
    ]),
  )
  const steps: (() => unknown)[] = [
    stopPersistingStore,
    ...cleaners.flatMap((clean) => workspaces.map((workspace) => () => clean(workspace))),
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
  // A step that fails must not stop the others.
  await Promise.all(
    steps.map((step) =>
      withTimeLimit(CLEARING_LIMIT_MS, async () => step()).catch((error: unknown) =>
        console.error("Clearing the doctor's data failed:", error),
      ),
    ),
  )
}

async function deleteSentAudio(): Promise<void> {
  // In doubt, keep the audio.
  const unsent = await Promise.resolve(holdsUnsentAudio()).catch(() => true)
  if (!unsent) indexedDB.deleteDatabase(AUDIO_DATABASE)
}
