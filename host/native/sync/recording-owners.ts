import { doctorIdOf } from '../../auth/jwt.ts'
import type { SettingsStore, TokenStore } from '../../contracts.ts'

export type RecordingOwners = ReturnType<typeof createRecordingOwners>

/**
 * Records which account made a recording. Session rows identify the user by oid, and tokens by `sub`. The two ids can
 * differ, so the pair is saved when a recording starts.
 */
export function createRecordingOwners(store: SettingsStore, tokens: Pick<TokenStore, 'getAuthToken'>) {
  const keyOf = (userOid: string) => `subject:${userOid}`
  const currentSubject = () => doctorIdOf(tokens.getAuthToken())

  return {
    currentSubject,
    remember(userOid: string, subject: string | null): void {
      if (subject) store.set(keyOf(userOid), subject)
    },
    /** False if the owner or the current account is unknown. */
    isAnotherSignedIn(userOid: string): boolean {
      const [owner, current] = [store.get(keyOf(userOid)), currentSubject()]
      return typeof owner === 'string' && current !== null && owner !== current
    },
  }
}
