import { safeStorage } from 'electron'

/** Encrypts strings with the operating system's key store, hex-encoded for a settings file. */
export const sealedText = {
  /** Some systems have no key store, or keep it locked for a while. */
  available: (): boolean => safeStorage.isEncryptionAvailable(),
  seal: (text: string): string => safeStorage.encryptString(text).toString('hex'),
  /** Throws if the text was encrypted by another user or machine. */
  open: (sealed: string): string => safeStorage.decryptString(Buffer.from(sealed, 'hex')),
}
