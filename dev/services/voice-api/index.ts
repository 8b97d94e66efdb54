/*
 * Assembles the voice service from the routes of its parts and gives each doctor separate state. A
 * request with a valid token is led to the doctor named by that token, whose state is built on
 * first use and then kept until a reset. Routes that an open page or a storage URL reaches are
 * placed outside the token check. The session store and the vault are shared between doctors.
 */
import { sampleMemoryLines } from '../sample/memory-lines.ts'
import { sampleDoctor, sampleDoctors, type SampleDoctor } from '../sample/people.ts'
import { problem, type Route, type Service } from '../service.ts'
import type { SessionStore } from '../recording/session-store.ts'
import { doctorOf, isExpired, tokenOf } from '../sign-in/tokens.ts'
import { configRoutes } from './config.ts'
import { sessionsOf } from './doctor-sessions.ts'
import { documentRoutes, documentStorageRoutes, Documents } from './documents.ts'
import { memoryLineRoutes } from './memory-lines.ts'
import { neighbourRoutes, openRoutes } from './neighbours.ts'
import { noteAgentRoute } from './note-agent.ts'
import { publishRoutes, Vault, vaultStorageRoutes } from './publishing.ts'
import { addPastSessions, sessionRoutes } from './sessions.ts'
import { templateRoutes, Templates } from './templates.ts'

const bases = { api: '', v1: '/voice/api/v1', v2: '/voice/api/v2', v3: '/voice/api/v3' }

/**
 * Sessions, documents, templates and configuration of each sample doctor. Whatever was recorded, the transcript and
 * notes are those of the sample consultation.
 */
export function voiceApi(sessions: SessionStore): Service {
  // Keyed by the doctor object itself, so lookups need the same instances as the sample list
  // holds.
  const doctors = new Map<SampleDoctor, ReturnType<typeof doctorApi>>()
  const vault = new Vault()
  const apiOf = (doctor: SampleDoctor) => {
    const known = doctors.get(doctor)
    if (known) return known
    // Seeded on first use rather than on reset, because the session protocol's reset may clear the store after ours.
    if (doctor === sampleDoctor) addPastSessions(sessions, doctor)
    const api = doctorApi(doctor, sessions, vault)
    // Kept so that later requests meet the same documents and settings. Building anew each time
    // would lose every change.
    doctors.set(doctor, api)
    return api
  }
  // An oid that matches no sample doctor falls back to the default one instead of failing.
  const apiOfId = (oid: string) => apiOf(sampleDoctors.find((doctor) => doctor.oid === oid) ?? sampleDoctor)

  return {
    name: 'voice-api',
    routes: [
      ...openRoutes,
      ...vaultStorageRoutes(vault),
      ...documentStorageRoutes((oid) => apiOfId(oid).documents),
      {
        method: 'GET',
        path: '/content/letterhead/:doctor/:side',
        answer: ({ params }) => apiOfId(params['doctor']!).letterhead(params['side']!),
      },
      ...doctorApi(sampleDoctor, sessions, vault).routes.map((route, index): Route => ({
        ...route,
        // Replaces the pattern's handler and keeps its method and path. The real one is found by
        // position, so the function below must return the same routes in the same order for each
        // doctor; adding one for a single doctor would shift the others.
        answer(request) {
          const token = tokenOf(request)
          // Comes before the doctor is looked up, so a missing or expired token creates no state.
          if (!token || isExpired(token)) return problem(401, 'token_expired', 'Send a valid access token.')
          return apiOf(doctorOf(token)).routes[index]!.answer(request)
        },
      })),
    ],
    // Dropping the map is enough to forget documents, templates, settings and memories, as each
    // lives in a doctor's entry.
    reset: () => {
      doctors.clear()
      vault.reset()
    },
  }
}

/** What one doctor can see and change. */
function doctorApi(doctor: SampleDoctor, allSessions: SessionStore, vault: Vault) {
  // Everything below gets this narrowed view, not the whole store.
  const sessions = sessionsOf(doctor, allSessions)
  const templates = new Templates()
  // Shares its templates with the configuration and the note agent, so a change to a template
  // shows in all of them.
  const documents = new Documents(doctor, sessions, templates)
  const config = configRoutes(bases.v2, doctor, templates)
  return {
    documents,
    letterhead: config.letterhead,
    routes: [
      ...templateRoutes(bases.v1, templates),
      ...documentRoutes(bases.v1, sessions, documents),
      ...publishRoutes(bases.v1, documents, vault),
      ...sessionRoutes(bases, doctor, sessions, documents),
      noteAgentRoute(sessions, documents, templates),
      ...memoryLineRoutes(bases.v1, templates, doctor === sampleDoctor ? sampleMemoryLines() : []),
      ...config.routes,
      ...neighbourRoutes,
    ],
  }
}
