/*
 * Keeps documents in memory by full path and changes them through a single commit. A commit checks
 * the writes' preconditions, takes one timestamp, stores the results, and then emits the names and
 * the time to whoever listens. Refusals are thrown as errors that carry a numeric code and a
 * status name, which the HTTP and stream layers turn into answers.
 */
import { Listeners } from '../../../common/listeners.ts'
import { fieldAt, putField, type Fields, type Value } from './values.ts'

export interface StoredDocument {
  /** Its whole path, from "projects/" on. */
  name: string
  fields: Fields
  createTime: string
  updateTime: string
}

export interface Write {
  /** Writes nothing: lets a transaction check that a document it only read is unchanged. */
  verify?: string
  delete?: string
  update?: { name: string; fields?: Fields }
  /** The fields to update; all of them if omitted. */
  updateMask?: { fieldPaths?: string[] }
  updateTransforms?: { fieldPath: string; setToServerValue?: string }[]
  /**
   * Tested against the state before the commit, so an earlier write in the same list does not
   * affect it.
   */
  currentDocument?: { exists?: boolean; updateTime?: string }
}

interface CommitResult {
  writeResults: { updateTime: string }[]
  commitTime: string
}

export class DatabaseError extends Error {
  readonly code: number
  readonly status: string

  constructor(code: number, status: string, message: string) {
    super(message)
    this.code = code
    this.status = status
  }
}

export class Documents {
  readonly all = new Map<string, StoredDocument>()
  readonly changed = new Listeners<[names: ReadonlySet<string>, time: string]>()
  private clock = 0n

  /** Microsecond precision and strictly increasing, because clients use it to order versions. */
  now(): string {
    const time = BigInt(Date.now()) * 1000n
    // Two calls in the same millisecond would give the same time, so the second takes the last
    // value plus one. The same holds if the system clock goes back.
    this.clock = time > this.clock ? time : this.clock + 1n
    // A Date holds only milliseconds, so the last three digits are added as text: a clock of
    // 1500007n gives 1970-01-01T00:00:01.500007Z.
    const milliseconds = new Date(Number(this.clock / 1000n)).toISOString().slice(0, -1)
    return `${milliseconds}${String(this.clock % 1000n).padStart(3, '0')}Z`
  }

  /** Applies the writes atomically. */
  commit(writes: Write[]): CommitResult {
    // This loop is separate so that a failed precondition throws before anything is stored.
    for (const write of writes) this.checkPrecondition(write)
    const time = this.now()
    for (const write of writes) this.apply(write, time)
    // Emitted after the last write, so that listeners find the final state in the map. The set
    // merges repeated names, and includes those that were only verified.
    this.changed.emit(new Set(writes.map(nameOf)), time)
    return { writeResults: writes.map(() => ({ updateTime: time })), commitTime: time }
  }

  private checkPrecondition(write: Write): void {
    const { exists, updateTime } = write.currentDocument ?? {}
    const name = nameOf(write)
    const current = this.all.get(name)
    if (exists === true && !current)
      throw new DatabaseError(404, 'NOT_FOUND', `No document to update: ${name}`)
    if (exists === false && current)
      throw new DatabaseError(409, 'ALREADY_EXISTS', `Document already exists: ${name}`)
    // A missing document gives NaN here, which differs from every number, so a write that expects
    // a version of it is refused.
    if (updateTime && Date.parse(updateTime) !== Date.parse(current?.updateTime ?? ''))
      throw new DatabaseError(400, 'FAILED_PRECONDITION', `${name} was changed in the meantime`)
  }

  private apply(write: Write, time: string): void {
    if (write.verify) return
    const name = nameOf(write)
    if (write.delete) {
      this.all.delete(name)
      return
    }
    const old = this.all.get(name)
    const given = write.update?.fields ?? {}
    // With a mask the stored fields are the base, without one the given fields replace them all.
    // The clone keeps the edits below from changing the stored document or the request.
    const fields = structuredClone(write.updateMask ? (old?.fields ?? {}) : given)
    // A path in the mask without a given value removes the field: stored a and b, mask a and b,
    // given only a, leaves only a.
    for (const path of write.updateMask?.fieldPaths ?? []) putField(fields, path, fieldAt(given, path))
    for (const transform of write.updateTransforms ?? [])
      putField(fields, transform.fieldPath, serverValue(transform, time))
    this.all.set(name, { name, fields, createTime: old?.createTime ?? time, updateTime: time })
  }
}

function nameOf(write: Write): string {
  const name = write.verify ?? write.delete ?? write.update?.name
  if (!name) throw new DatabaseError(400, 'INVALID_ARGUMENT', 'The write names no document')
  return name
}

function serverValue(transform: { setToServerValue?: string }, time: string): Value {
  // The commit's own time, so the field equals the document's updateTime.
  if (transform.setToServerValue === 'REQUEST_TIME') return { timestampValue: time }
  throw new DatabaseError(501, 'UNIMPLEMENTED', `Not in the stand-in: ${JSON.stringify(transform)}`)
}
