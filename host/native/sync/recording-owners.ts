import { readClaims } from '../../auth/jwt.ts'
import type { SettingsStore, TokenStore } from '../../contracts.ts'

export type RecordingOwners = ReturnType<typeof createRecordingOwners>

/**
 * Which account made a recording. A session row names its user by oid and a token by `sub`, and the two need not be
 * the same id, so the pair is remembered when a recording starts.
 */
export function createRecordingOwners(store: SettingsStore, tokens: Pick<TokenStore, 'getAuthToken'>) {
  const keyOf = (userOid: string) => `subject:${userOid}`

  function currentSubject(): string | null {
    const subject = readClaims(tokens.getAuthToken() ?? '')?.['sub']
    return typeof subject === 'string' ? subject : null
  }

  return {
    currentSubject,
    remember(userOid: string, subject: string | null): void {
      if (subject) store.set(keyOf(userOid), subject)
    },
    /** False when either side is unknown. */
    isAnotherSignedIn(userOid: string): boolean {
      const [owner, current] = [store.get(keyOf(userOid)), currentSubject()]
      return typeof owner === 'string' && current !== null && owner !== current
    },
  }
}
