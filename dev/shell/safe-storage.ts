// Electron's string encryption, using a per-user key file instead of the system keyring.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/**
 * Callers get an object shaped like Electron's safeStorage. The key is looked up again for each
 * call, so userData is not needed until the first encryption.
 */
export function createSafeStorage(userData: () => string) {
  const key = (): Buffer => {
    const file = join(userData(), 'safe-storage.key')
    try {
      return readFileSync(file)
    } catch {
      const made = randomBytes(32)
      writeFileSync(file, made, { mode: 0o600 })
      return made
    }
  }
  return {
    isEncryptionAvailable: () => true,
    encryptString(text: string): Buffer {
      const iv = randomBytes(12)
      const cipher = createCipheriv('aes-256-gcm', key(), iv)
      const data = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      // The layout is 12 bytes of IV, 16 of tag, then the ciphertext: "hi" becomes 30 bytes.
      // decryptString slices at the same offsets.
      return Buffer.concat([iv, cipher.getAuthTag(), data])
    },
    decryptString(sealed: Buffer): string {
      const decipher = createDecipheriv('aes-256-gcm', key(), sealed.subarray(0, 12))
      decipher.setAuthTag(sealed.subarray(12, 28))
      // final adds no text in GCM, but it throws if the tag doesn't match.
      return decipher.update(sealed.subarray(28)).toString() + decipher.final('utf8')
    },
  }
}
