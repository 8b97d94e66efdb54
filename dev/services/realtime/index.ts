/*
 * Serves a document database over HTTP: sign-in, a batch read, a commit, and channels for writes
 * and live queries. Plain requests go through the routes, while channel requests are recognised by
 * their URL and handed to the stream that their SID names, or to a new one. They all share one
 * store, so a change by a route, a write stream or a direct put reaches the open live queries.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { Documents, type Write } from './documents.ts'
import { customToken, signInRoutes } from './sign-in.ts'
import { errorBody, framed, ListenStream, WriteStream, type Stream } from './streams.ts'
import { toFields, toPlain } from './values.ts'
import { json, problem, type Service } from '../service.ts'
import { doctorOf, tokenOf } from '../sign-in/tokens.ts'

export interface RealtimeDatabase extends Service {
  /** Writes a whole document as another program would: `put('appointments/a1', { status: 'BK' })`. */
  put(path: string, fields: object): void
  /** A document's fields, with times as milliseconds; undefined when there is none. */
  get(path: string): unknown
  /** Rejects the next live queries with a permission error. */
  refuseNext(queries: number): void
}

/**
 * The realtime document database with the clinic's appointments, and its sign-in. The database's own client talks to
 * it: documents, transactions, and live queries with equality, range and "in" filters. `seed` returns the initial
 * documents by path, which a reset restores.
 */
export function realtimeDatabase(
  options: { project?: string; database?: string; seed?: () => Record<string, object> } = {},
): RealtimeDatabase {
  const { project = 'demo-nalvoscribe', database = 'Kestrin' } = options
  const root = `/v1/projects/${project}/databases/${database}/documents`
  const documents = new Documents()
  const streams = new Map<string, Stream>()
  let refusals = 0
  // Each call uses up one refusal, so it must be called just once for each query that is added.
  const mayListen = () => {
    if (refusals === 0) return true
    refusals--
    return false
  }

  // Stored names lack the "/v1/" of the URL: appointments/a1 becomes
  // projects/demo-nalvoscribe/databases/Kestrin/documents/appointments/a1 with the default
  // options.
  const nameOf = (path: string) => `${root.slice('/v1/'.length)}/${path}`
  const put = (path: string, fields: object) =>
    void documents.commit([{ update: { name: nameOf(path), fields: toFields(fields) } }])
  const seed = () => Object.entries(options.seed?.() ?? {}).forEach(([path, fields]) => put(path, fields))
  seed()

  const open = (kind: string) => {
    const stream = kind === 'Write' ? new WriteStream(documents) : new ListenStream(documents, mayListen)
    // The stream outlives the response that opened it, so that later requests can find it by its
    // SID. It stays until the client terminates it or a reset.
    streams.set(stream.id, stream)
    return stream
  }

  const answerStream = async (kind: string, request: IncomingMessage, response: ServerResponse) => {
    allowOrigin(request, response)
    const query = new URL(request.url ?? '/', 'http://localhost').searchParams
    const id = query.get('SID')
    const known = streams.get(id ?? '')
    // Handled before the check for unknown ids, so that ending a stream that is already gone still
    // succeeds.
    if (query.get('TYPE') === 'terminate') {
      known?.end()
      streams.delete(id ?? '')
      response.end()
    } else if (id && !known) response.writeHead(400).end('Unknown SID')
    else if (known && request.method === 'GET')
      known.read(response, Number(query.get('AID')), query.get('CI') === '1')
    else {
      const messages = await postedMessages(request)
      const stream = known ?? open(kind)
      // Read before the messages are handled, so the counts leave out the replies that these
      // messages cause.
      const { reading, sent } = stream.state
      // A new stream answers with message 0, which carries its id; its own messages count from 1.
      // A known one answers with its state: reading with 5 messages sent gives "[1,5,0]", framed
      // with the length 7.
      response.end(framed(known ? [reading ? 1 : 0, sent, 0] : [[0, ['c', stream.id, '', 8, 12, 30_000]]]))
      // Replies go through the stream to the client's open GET, not into this response, which has
      // ended.
      for (const message of messages) stream.receive(message)
    }
  }

  return {
    name: 'realtime-database',
    routes: [
      ...signInRoutes,
      {
        method: 'GET',
        path: '/firebase',
        answer: ({ headers }) =>
          headers['authorization'] || headers['auth'] || headers['cookie']
            ? json({ token: customToken(doctorOf(tokenOf({ headers })).oid) })
            : problem(401, 'authentication_failed', 'Sign in first.'),
      },
      {
        method: 'POST',
        path: `${root}:batchGet`,
        answer: (request) => {
          // One time for the whole batch, later than any commit so far because the clock strictly
          // increases.
          const readTime = documents.now()
          const { documents: names } = request.json() as { documents: string[] }
          return json(
            names.map((name) => {
              // A name without a document is reported as missing in its place and does not fail
              // the batch.
              const found = documents.all.get(name)
              return found ? { found, readTime } : { missing: name, readTime }
            }),
          )
        },
      },
      {
        method: 'POST',
        path: `${root}:commit`,
        answer: (request) => {
          try {
            return json(documents.commit((request.json() as { writes?: Write[] }).writes ?? []))
          } catch (error) {
            // The error's code is also the HTTP status, such as 409 for a document that already
            // exists; an unexpected error gives 500.
            const body = errorBody(error)
            return json({ error: body }, body.code)
          }
        },
      },
    ],
    raw: (request, response) => {
      const kind = /^\/google\.firestore\.v1\.Firestore\/(Listen|Write)\/channel/.exec(request.url ?? '')?.[1]
      if (!kind) return false
      // Nothing awaits the answer, so its failure must be caught here. The headers may be out by
      // then, so the connection is dropped instead of sending an error status.
      answerStream(kind, request, response).catch((error: unknown) => {
        console.error('[realtime-database]', error)
        response.destroy()
      })
      return true
    },
    reset: () => {
      refusals = 0
      documents.all.clear()
      // Streams end before the seed is written, so that old live queries do not hear of the seeded
      // documents. A client that still uses an old SID gets status 400 and has to open a new
      // stream.
      for (const stream of streams.values()) stream.end()
      streams.clear()
      seed()
    },
    put,
    get: (path) => {
      const fields = documents.all.get(nameOf(path))?.fields
      // The fields are wrapped as one map value, so that a single call converts them all, nested
      // ones included.
      return fields && toPlain({ mapValue: { fields } })
    },
    refuseNext: (queries) => (refusals = queries),
  }
}

function allowOrigin(request: IncomingMessage, response: ServerResponse): void {
  // Browsers refuse "*" for requests with credentials, so the caller's origin is echoed.
  response.setHeader('access-control-allow-origin', request.headers.origin ?? '*')
  response.setHeader('access-control-allow-credentials', 'true')
}

async function postedMessages(request: IncomingMessage) {
  const parts: Buffer[] = []
  for await (const part of request) parts.push(part as Buffer)
  const form = new URLSearchParams(Buffer.concat(parts).toString())
  // A body with count=2 holds its messages as JSON in req0___data__ and req1___data__. Without a
  // count the list is empty.
  return Array.from(
    { length: Number(form.get('count') ?? 0) },
    (_, i) => JSON.parse(form.get(`req${i}___data__`) ?? '{}') as Parameters<Stream['receive']>[0],
  )
}
