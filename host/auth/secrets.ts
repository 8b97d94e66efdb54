import type { Reporting, SettingsStore } from '../contracts.ts'
import { sealedText } from '../sealed-text.ts'

interface Secrets {
  get(key: string): string | null
  set(key: string, text: string): void
  delete(key: string): void
}

/**
 * Strings that are stored encrypted, never in plain text. If encryption is unavailable or the disk is full, they are
 * kept in memory only: the doctor can keep working, and signs in again at the next start.
 */
export function createSecrets({ store, reporting }: { store: SettingsStore; reporting: Reporting }): Secrets {
  /** Null for a secret that could not be deleted. */
  const unsaved = new Map<string, string | null>()
  /** Caches decrypted values, since the tokens are read for every request. */
  const opened = new Map<string, { sealed: string; text: string | null }>()

  function open(key: string, sealed: string): string | null {
    const known = opened.get(key)
    if (known?.sealed === sealed) return known.text
    let text: string | null = null
    try {
      text = sealedText.open(sealed)
    } catch (error) {
      reporting.reportError(error, { domain: 'auth', component: 'safe_storage', extra: { key } })
      // Not cached: a locked key store may be unlocked later.
      if (!sealedText.available()) return null
    }
    opened.set(key, { sealed, text })
    return text
  }

  return {
    get(key) {
      const held = unsaved.get(key)
      if (held !== undefined) return held
      const sealed = store.get(key)
      return typeof sealed === 'string' && sealed ? open(key, sealed) : null
    },
    set(key, text) {
      unsaved.set(key, text)
      try {
        if (sealedText.available()) {
          store.set(key, sealedText.seal(text))
          unsaved.delete(key)
        } else store.delete(key)
      } catch (error) {
        reporting.reportError(error, { domain: 'auth', component: 'safe_storage', extra: { key } })
      }
    },
    delete(key) {
      unsaved.set(key, null)
      opened.delete(key)
      try {
        store.delete(key)
        unsaved.delete(key)
      } catch (error) {
        reporting.reportError(error, { domain: 'auth', component: 'safe_storage', extra: { key } })
      }
    },
  }
}
