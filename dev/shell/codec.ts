// The host's side of the encoding in page/isolated-world.js: structured data as JSON, byte arrays as Base64.

interface Marked {
  $: 'u' | 'd' | 'b'
  v?: unknown
}

export function encode(value: unknown): string {
  // The replacer runs on every nested value and also on the markers it returns, whose plain
  // strings and numbers pass through. A Date of 5 ms becomes {"$":"d","v":5}.
  return JSON.stringify(value, function (this: Record<string, unknown>, key, plain: unknown) {
    // JSON.stringify calls toJSON before the replacer, so a Date or Buffer is already converted in
    // plain. Only the holder still has the original.
    const raw = this[key]
    if (raw === undefined) return { $: 'u' } satisfies Marked
    if (raw instanceof Date) return { $: 'd', v: raw.getTime() } satisfies Marked
    if (raw instanceof ArrayBuffer) return { $: 'b', v: Buffer.from(raw).toString('base64') } satisfies Marked
    if (ArrayBuffer.isView(raw)) {
      // A view may cover only part of its buffer, so offset and length keep the neighbouring bytes
      // out.
      const v = Buffer.from(raw.buffer, raw.byteOffset, raw.byteLength).toString('base64')
      return { $: 'b', v } satisfies Marked
    }
    if (typeof raw === 'function') throw new Error('An object could not be cloned.')
    return plain
  })
}

export function decode(text: string): unknown {
  return JSON.parse(text, (_, value: unknown) => {
    const marked = value as Marked | null
    // JSON.parse deletes a property whose reviver returns undefined, so it reads as undefined but
    // its key is gone.
    if (marked?.$ === 'u') return undefined
    if (marked?.$ === 'd') return new Date(marked.v as number)
    if (marked?.$ === 'b') return new Uint8Array(Buffer.from(marked.v as string, 'base64'))
    return value
  })
}
