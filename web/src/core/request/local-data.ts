import { withTimeLimit } from '@common/time-limit.ts'
import { getStorage } from '@/core/platform'
import { stopPersistingStore, useAppStore } from '@/core/store'
import { resetTelemetry } from '@/core/telemetry'
import { lastUser } from './last-user'

type Cleaner = (workspaceId: string | undefined) => void | Promise<void>

const cleaners: Cleaner[] = []

/** Registers a function that clears a feature's own databases or caches for a workspace when the doctor leaves. */
export function addLocalDataCleaner(cleaner: Cleaner): void {
  cleaners.push(cleaner)
}

const keptKeys = new Set<string>()

/** Exempts a local storage key from the clearing. Only for what would be lost, and never a patient's details. */
export function keepAfterSignOut(key: string): void {
  keptKeys.add(key)
}

/** A hanging database must not block the sign-out. */
const CLEARING_LIMIT_MS = 5000

const currentWorkspace = () => useAppStore.getState().loggedInUserDetails?.['b-id']
/** Captured at load: the next doctor's configuration may overwrite it before the user change is detected. */
const restoredWorkspace = currentWorkspace()

const PATIENT_DIRECTORY_DATABASE = 'MorvaneProfilesDB'
const AUDIO_DATABASE = 'ScribeAudioChunksDB'

let holdsUnsentAudio: () => boolean | Promise<boolean> = () => false

/**
 * Lets the recording engine report whether the page's audio database holds audio that was not uploaded yet. Such audio
 * survives a sign-out, and the engine only returns it to the doctor who recorded it.
 */
export function setUnsentAudioCheck(check: () => boolean | Promise<boolean>): void {
  holdsUnsentAudio = check
}

/**
 * Clears the doctor's local data, so that none of it reaches the next user. The store and web storage are cleared
 * synchronously. Await the result before navigating away, which would abort pending database work. Never rejects.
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
    clearLocalStorage,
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

function clearLocalStorage(): void {
  const { local } = getStorage()
  const kept = Array.from(keptKeys, (key) => [key, local.get(key)] as const)
  local.clear()
  for (const [key, value] of kept) if (value !== null) local.set(key, value)
}

async function deleteSentAudio(): Promise<void> {
  // If in doubt, keep the audio.
  const unsent = await Promise.resolve(holdsUnsentAudio()).catch(() => true)
  if (!unsent) indexedDB.deleteDatabase(AUDIO_DATABASE)
}
