import { randomUUID } from 'node:crypto'
import type { ServerResponse } from 'node:http'
import { DatabaseError, type Documents, type StoredDocument, type Write } from './documents.ts'
import { fulfils, type Filter } from './values.ts'

/** A live query, or a list of documents that are watched. */
interface Target {
  targetId: number
  documents?: { documents: string[] }
  query?: { parent: string; structuredQuery: { from: [{ collectionId: string }]; where?: Filter } }
}

interface ClientMessage {
  addTarget?: Target & { resumeToken?: string }
  removeTarget?: number
  writes?: Write[]
}

function matches(target: Target, { name, fields }: StoredDocument): boolean {
  if (target.documents) return target.documents.documents.includes(name)
  if (!target.query) return false
  const { parent, structuredQuery } = target.query
  const collection = `${parent}/${structuredQuery.from[0].collectionId}`
  return name.slice(0, name.lastIndexOf('/')) === collection && fulfils(fields, structuredQuery.where)
}

/**
 * One of the client's two streams. The client POSTs its messages. Ours are buffered until it has a response open to
 * read them from, and are kept until it acknowledges them.
 */
export abstract class Stream {
  readonly id = randomUUID()
  protected readonly documents: Documents
  private unconfirmed: [number: number, message: object[]][] = []
  private count = 0
  private reader: { response: ServerResponse; upTo: number; closeAfterOne: boolean } | null = null

  constructor(documents: Documents) {
    this.documents = documents
  }

  abstract receive(message: ClientMessage): void

  /** The number of the last message, and whether the client is reading. */
  get state() {
    return { reading: this.reader !== null, sent: this.count }
  }

  read(response: ServerResponse, received: number, closeAfterOne: boolean): void {
    this.unconfirmed = this.unconfirmed.filter(([number]) => number > received)
    this.reader?.response.end()
    const reader = { response, upTo: received, closeAfterOne }
    this.reader = reader
    response.flushHeaders()
    response.on('close', () => {
      if (this.reader === reader) this.reader = null
    })
    this.flush()
  }

  end(): void {
    this.reader?.response.end()
  }

  protected send(message: object): void {
    this.unconfirmed.push([++this.count, [message]])
    this.flush()
  }

  private flush(): void {
    const reader = this.reader
    if (!reader) return
    const unsent = this.unconfirmed.filter(([number]) => number > reader.upTo)
    if (!unsent.length) return
    reader.upTo = this.count
    reader.response.write(framed(unsent))
    if (!reader.closeAfterOne) return
    reader.response.end()
    this.reader = null
  }
}

/** The first line is the message's length in characters. */
export function framed(message: unknown): string {
  const text = JSON.stringify(message)
  return `${text.length}\n${text}`
}

export class WriteStream extends Stream {
  receive({ writes }: ClientMessage): void {
    if (!writes) {
      this.send({ streamId: '0', streamToken: 'MA==' })
      return
    }
    try {
      const result = this.documents.commit(writes)
      this.send({ streamToken: Buffer.from(String(this.state.sent)).toString('base64'), ...result })
    } catch (error) {
      this.send({ error: errorBody(error) })
    }
  }
}

export function errorBody(error: unknown): { code: number; status: string; message: string } {
  if (error instanceof DatabaseError)
    return { code: error.code, status: error.status, message: error.message }
  return { code: 500, status: 'INTERNAL', message: String(error) }
}

export class ListenStream extends Stream {
  private readonly targets = new Map<number, { target: Target; shown: Set<string> }>()
  private readonly mayListen: () => boolean
  private readonly stopHearing: () => void

  constructor(documents: Documents, mayListen: () => boolean) {
    super(documents)
    this.mayListen = mayListen
    this.stopHearing = documents.changed.add((names, time) => this.tell(names, time))
  }

  override end(): void {
    this.stopHearing()
    super.end()
  }

  receive({ addTarget, removeTarget }: ClientMessage): void {
    if (removeTarget) {
      this.targets.delete(removeTarget)
      this.sendChange('REMOVE', removeTarget)
    }
    if (addTarget) this.add(addTarget)
  }

  private add({ resumeToken, ...target }: Target & { resumeToken?: string }): void {
    const id = target.targetId
    if (!this.mayListen()) {
      this.sendChange('REMOVE', id, {
        cause: { code: 7, message: 'Missing or insufficient permissions.' },
      })
      return
    }
    const shown = new Set<string>()
    this.targets.set(id, { target, shown })
    this.sendChange('ADD', id)
    // Everything is resent, so the client must drop documents that were removed while it was disconnected.
    if (resumeToken) this.sendChange('RESET', id)
    const readTime = this.documents.now()
    for (const document of this.documents.all.values()) {
      if (!matches(target, document)) continue
      shown.add(document.name)
      this.send({ documentChange: { document, targetIds: [id] } })
    }
    for (const name of target.documents?.documents ?? [])
      if (!shown.has(name))
        this.send({ documentDelete: { document: name, readTime, removedTargetIds: [id] } })
    const position = { resumeToken: Buffer.from(readTime).toString('base64'), readTime }
    this.sendChange('CURRENT', id, position)
    this.sendChange('NO_CHANGE', undefined, position)
  }

  private sendChange(targetChangeType: string, id?: number, more: object = {}): void {
    this.send({ targetChange: { targetChangeType, ...(id ? { targetIds: [id] } : {}), ...more } })
  }

  private tell(names: ReadonlySet<string>, readTime: string): void {
    let told = false
    for (const [id, { target, shown }] of this.targets)
      for (const name of names) {
        const document = this.documents.all.get(name)
        const fits = document !== undefined && matches(target, document)
        if (!fits && !shown.delete(name)) continue
        told = true
        if (fits) {
          shown.add(name)
          this.send({ documentChange: { document, targetIds: [id] } })
        } else if (document) this.send({ documentChange: { document, removedTargetIds: [id] } })
        else this.send({ documentDelete: { document: name, readTime, removedTargetIds: [id] } })
      }
    if (told) this.sendChange('NO_CHANGE', undefined, { readTime })
  }
}
