/*
 * Plays the part of the agent that writes a note. The request is checked first, then a note is
 * found or created, and the answer streams the section names before the finished text is stored.
 * The text isn't sent in the events; a client fetches it through the documents.
 */
import { sleep } from '../../../common/sleep.ts'
import { sectionsNamedIn } from '../sample/note-sections.ts'
import { notesFor } from '../sample/templates.ts'
import { problem, type Route } from '../service.ts'
import { toBase64, type Documents } from './documents.ts'
import type { DoctorSessions } from './doctor-sessions.ts'
import type { Templates } from './templates.ts'

const msPerSection = 150

/** Writes the sample consultation's note, and streams it section by section as server-sent events. */
export function noteAgentRoute(sessions: DoctorSessions, documents: Documents, templates: Templates): Route {
  return {
    method: 'POST',
    path: '/voice/v1/scribe/agent/runs/:template',
    answer(request) {
      const templateId = request.params['template']!
      // The thread id is the session id. Without one, the empty default leads to the 404 below.
      const { thread_id: sessionId = '' } = request.json() as { thread_id?: string }
      const session = sessions.get(sessionId)
      if (request.headers['x-protocol'] !== 'ag-ui')
        return problem(400, 'bad_request', 'Send the header "x-protocol: ag-ui".')
      if (!session) return problem(404, 'session_not_found', `There is no session '${sessionId}'.`)
      // This call also creates the transcript of a completed session, so it has to precede the
      // check for one.
      const known = documents.ofSession(session)
      if (!known.some(({ documentType }) => documentType === 'transcript'))
        return problem(409, 'not_ready', `The transcript is not ready for session ${sessionId}.`)
      const wanted = request.url.searchParams.get('document_id')
      // A given id must belong to this session. Without it, each run adds another empty note.
      const note = wanted
        ? known.find(({ id }) => id === wanted)
        : documents.addNote(session, templateId, { written: false })
      if (!note) return problem(404, 'document_not_found', `There is no document '${wanted}'.`)

      const text = notesFor(templates.get(templateId))
      const sections = sectionsNamedIn(text)
      const snapshot = { template_id: templateId, txn_id: sessionId, document_id: note.id, sections: [] }
      const event = (type: string, fields = {}) => `data: ${JSON.stringify({ type, ...fields })}\n\n`
      // Nothing in a generator runs until the stream is read, so the note stays in progress up to
      // then.
      async function* stream() {
        yield event('RUN_STARTED')
        yield event('STATE_SNAPSHOT', { snapshot })
        for (const value of sections) {
          // The pause makes the progress visible: four sections take about 600 milliseconds.
          await sleep(msPerSection)
          yield event('STATE_DELTA', { delta: [{ op: 'add', path: '/sections/-', value }] })
        }
        // Stored before the last event, so a client that fetches the note on 'RUN_FINISHED' finds
        // its text.
        Object.assign(note!, { status: 'success', stored: toBase64(text) })
        yield event('RUN_FINISHED')
      }
      return { headers: { 'content-type': 'text/event-stream' }, stream: stream() }
    },
  }
}
