import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createSafeStorage } from '../../dev/shell/safe-storage.ts'
import { createSettingsStore, defaultStoreName } from '../../host/settings-store.ts'

/** A user-data folder in which a doctor has signed in before: `startProgram({ userData: signedInFolder() })`. */
export function signedInFolder(tokens = { authToken: 'access', refreshToken: 'refresh' }): string {
  const userData = mkdtempSync(join(tmpdir(), 'nalvoscribe-e2e-'))
  const safeStorage = createSafeStorage(() => userData)
  const store = createSettingsStore(userData, defaultStoreName)
  for (const [key, text] of Object.entries(tokens))
    store.set(key, safeStorage.encryptString(text).toString('hex'))
  // The notification prompt would open a second window
  store.set('notification.neverAsk', true)
  return userData
}
