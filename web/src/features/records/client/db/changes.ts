import { Listeners } from '@common/listeners.ts'

/** "thumbnail": the write only stored a record's thumbnail. */
export type ChangeKind = 'thumbnail' | undefined

/**
 * Fired after each write. Page-wide, like the database: a view is also notified of another client's writes.
 */
export const storeChanged = {
  records: new Listeners<[kind?: ChangeKind]>(),
  cases: new Listeners<[kind?: ChangeKind]>(),
}

/** "record" and "case": an edit or deletion was confirmed. "content": cached files became stale. */
type Subject = 'record' | 'case' | 'content' | 'workspace'

let clock = 0
const lastChanges = new Map<string, number>()

export function noteChange(subject: Subject, id: string): void {
  lastChanges.set(`${subject}:${id}`, ++clock)
}

export type ChangedSince = (subject: Subject, id: string) => boolean

/**
 * Call before a request. The result tells what has changed locally since, and so must not be overwritten by
 * the response: a confirmed deletion, for example, leaves no row that could say so.
 */
export function watchChanges(): ChangedSince {
  const start = clock
  return (subject, id) => (lastChanges.get(`${subject}:${id}`) ?? 0) > start
}
