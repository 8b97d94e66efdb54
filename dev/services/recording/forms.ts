import { randomUUID } from 'node:crypto'

interface PresignedForm {
  uploadData: { url: string; fields: Record<string, string> }
  folderPath: string
  txn_id: string
}

/** Issues the presigned forms for audio uploads, and tracks which are still valid. */
export class PresignedForms {
  private readonly valid = new Map<string, { sessionId: string; fields: Record<string, string> }>()

  issue(sessionId: string, origin: string): PresignedForm {
    const url = new URL('/storage/recordings', origin)
    // Storage uses a different host than the service, so that a leaked cookie or header is detected.
    if (url.protocol === 'http:') url.hostname = '127.0.0.1'
    const signature = randomUUID()
    const folderPath = `recordings/${sessionId}`
    const fields = {
      key: `${folderPath}/\${filename}`,
      policy: Buffer.from(JSON.stringify({ session: sessionId })).toString('base64'),
      signature,
    }
    this.valid.set(signature, { sessionId, fields })
    return { uploadData: { url: url.href, fields }, folderPath, txn_id: sessionId }
  }

  /** Invalidates all forms issued so far. */
  expireAll(): void {
    this.valid.clear()
  }

  /** Returns the session that a posted form belongs to, or what is wrong with it. */
  check(parts: [string, FormDataEntryValue][]): { sessionId: string; file: File } | { problem: string } {
    const texts = new Map(parts.filter((part): part is [string, string] => typeof part[1] === 'string'))
    const form = this.valid.get(texts.get('signature') ?? '')
    if (!form) return { problem: 'The form has expired.' }
    const names = parts.map(([name]) => name)
    const wanted = [...Object.keys(form.fields), 'Content-Type', 'file']
    if (names.join() !== wanted.join())
      return { problem: `The form holds ${names.join()}, not ${wanted.join()}.` }
    const file = parts.at(-1)![1]
    if (typeof file === 'string') return { problem: 'The last part is no file.' }
    if (texts.get('policy') !== form.fields['policy']) return { problem: 'The policy was changed.' }
    const key = form.fields['key']!.replace('${filename}', file.name)
    if (texts.get('key') !== key) return { problem: `The key is ${texts.get('key')}, not ${key}.` }
    return { sessionId: form.sessionId, file }
  }
}
