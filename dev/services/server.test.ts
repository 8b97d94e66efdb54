/*
 * Tests the services server with real HTTP requests against a small counting service, and the path
 * matcher with direct calls. In the first test the order of requests matters, because the injected
 * fault counts them and the log is compared as a whole.
 */
import { afterEach, expect, it } from 'vitest'
import { matchPath, startServices, type ServicesServer } from './server.ts'
import { json, type Service } from './service.ts'

/**
 * The path test starts no server, so after it the first test's server is closed again, which
 * resolves as well.
 */
let server: ServicesServer
afterEach(() => server.close())

const notes = (): Service => {
  let made = 0
  return {
    name: 'notes',
    routes: [
      { method: 'GET', path: '/notes/:id', answer: ({ params }) => json({ id: params['id'] }) },
      { method: 'POST', path: '/notes', answer: () => json({ made: ++made }) },
    ],
    reset: () => (made = 0),
  }
}

it('serves and logs requests, and injects faults', async () => {
  server = await startServices({ services: [notes()], port: 0 })
  // Lets the first POST through and is used up by the second, so the third succeeds.
  server.fail({ method: 'POST', path: '/notes', after: 1, times: 1, status: 503 })
  const post = async () => (await fetch(`${server.url}/notes`, { method: 'POST', body: '{"a":1}' })).status
  expect([await post(), await post(), await post()]).toEqual([200, 503, 200])
  const answer = await fetch(`${server.url}/notes/a%2Fb`, { headers: { origin: 'http://page.test' } })
  expect(await answer.json()).toEqual({ id: 'a/b' })
  expect(answer.headers.get('access-control-allow-origin')).toBe('http://page.test')
  // The 503 entry has an empty body because a fault that replaces the service discards what it
  // reads.
  expect(server.log.map((r) => [r.method, r.path, r.body, r.status])).toEqual([
    ['POST', '/notes', '{"a":1}', 200],
    ['POST', '/notes', '', 503],
    ['POST', '/notes', '{"a":1}', 200],
    ['GET', '/notes/a%2Fb', '', 200],
  ])
  await fetch(`${server.url}/_dev/reset`, { method: 'POST' })
  expect(server.log).toHaveLength(0)
})

it('matches path parameters', () => {
  expect(matchPath('/a/:id/b', '/a/1/b')).toEqual({ id: '1' })
  expect(matchPath('/a/:id', '/a/')).toBeNull()
  expect(matchPath('/files/*', '/files/x/y')).toEqual({ '*': 'x/y' })
  expect(matchPath('/a', '/a/b')).toBeNull()
})
