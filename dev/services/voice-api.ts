import { problem, type Route, type Service } from './service.ts'
import type { SessionStore } from './session-store.ts'
import { configRoutes } from './voice-api-config.ts'
import { documentRoutes, documentStorageRoutes, Documents } from './voice-api-documents.ts'
import { neighbourRoutes, openRoutes } from './voice-api-neighbours.ts'
import { addPastSessions, sessionRoutes } from './voice-api-sessions.ts'
import { templateRoutes, Templates } from './voice-api-templates.ts'

const bases = { api: '', v1: '/voice/api/v1', v2: '/voice/api/v2', v3: '/voice/api/v3' }

/**
 * Sessions, documents, templates and configuration, all of the one sample doctor. Whatever was recorded, the
 * transcript and notes are those of the sample consultation.
 */
export function voiceApi(sessions: SessionStore): Service {
  const templates = new Templates()
  const documents = new Documents(sessions, templates)
  const config = configRoutes(bases.v2, templates)
  let hasPast = false

  const forTheDoctor = (route: Route): Route => ({
    ...route,
    answer: (request) => {
      if (!hasToken(request.headers))
        return problem(401, 'authentication_failed', 'Send a valid access token.')
      // Not at a reset: the session protocol's own reset may empty the store after this one.
      if (!hasPast) addPastSessions(sessions)
      hasPast = true
      return route.answer(request)
    },
  })

  return {
    name: 'voice-api',
    routes: [
      ...openRoutes,
      config.pictureRoute,
      ...documentStorageRoutes(documents),
      ...[
        ...templateRoutes(bases.v1, templates),
        ...documentRoutes(bases.v1, sessions, documents),
        ...sessionRoutes(bases, sessions, documents),
        ...config.routes,
        ...neighbourRoutes,
      ].map(forTheDoctor),
    ],
    reset: () => {
      hasPast = false
      templates.reset()
      documents.reset()
      config.reset()
    },
  }
}

function hasToken(headers: Record<string, string>): boolean {
  return /^Bearer \S/.test(headers['authorization'] ?? '') || Boolean(headers['auth'])
}
