/** JSON with sorted keys and no white space, so that equal values give equal strings. */
export function canonicalJson(value: unknown): string {
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null'
  if (Array.isArray(value)) return `[${Array.from(value, canonicalJson).join(',')}]`
  const record = value as Record<string, unknown>
  const members = Object.keys(record)
    .filter((key) => record[key] !== undefined)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${canonicalJson(record[key])}`)
  return `{${members.join(',')}}`
}

const utf8 = new TextEncoder()
const hex32 = (half: number) => (half >>> 0).toString(16).padStart(8, '0')

/** 64-bit FNV-1a of the UTF-8 bytes, as 16 hex digits. Detects changes; it is not a secure hash. */
export function fnv1a64Hex(text: string): string {
  // Two 32-bit halves are over ten times faster than BigInt. The prime is 2^40 + 0x1b3.
  let high = 0xcbf29ce4 | 0
  let low = 0x84222325 | 0
  const bytes = utf8.encode(text)
  for (let i = 0; i < bytes.length; i++) {
    low ^= bytes[i]!
    const carry = ((low >>> 16) * 0x1b3 + (((low & 0xffff) * 0x1b3) >>> 16)) >>> 16
    high = (Math.imul(high, 0x1b3) + (low << 8) + carry) | 0
    low = Math.imul(low, 0x1b3)
  }
  return hex32(high) + hex32(low)
}

/** A hash of a JSON value that does not depend on the order of its keys. */
export const hashJson = (value: unknown): string => fnv1a64Hex(canonicalJson(value))
