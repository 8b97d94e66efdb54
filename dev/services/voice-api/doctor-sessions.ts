/*
 * Narrows the shared session store to one doctor by comparing each session's owner field with the
 * doctor's oid. Someone else's session looks just like an unknown one: get gives undefined, and
 * delete gives false.
 */
import type { SampleDoctor } from '../sample/people.ts'
import type { SessionStore, StoredSession } from '../recording/session-store.ts'

/** The part of the store that one doctor may access. */
export type DoctorSessions = Pick<SessionStore, 'get' | 'list' | 'phase' | 'delete'>

export function sessionsOf(doctor: SampleDoctor, all: SessionStore): DoctorSessions {
  const isOwn = (session: StoredSession | undefined) => session?.fields['owner'] === doctor.oid
  return {
    get: (id) => (isOwn(all.get(id)) ? all.get(id) : undefined),
    list: () => all.list().filter(isOwn),
    phase: (session) => all.phase(session),
    delete: (id) => isOwn(all.get(id)) && all.delete(id),
  }
}
