/** Bytes per call, small enough to spread as arguments. */
const STEP = 0x8000

export function bytesToBase64(bytes: Uint8Array): string {
  let binary = ''
  for (let at = 0; at < bytes.length; at += STEP)
    binary += String.fromCharCode(...bytes.subarray(at, at + STEP))
  return btoa(binary)
}

/** The Base64 of the text's UTF-8 bytes. */
export const textToBase64 = (text: string) => bytesToBase64(new TextEncoder().encode(text))

/** Throws if the input is not Base64. */
export const base64ToText = (base64: string) =>
  new TextDecoder().decode(Uint8Array.from(atob(base64), (character) => character.charCodeAt(0)))
