/*
 * Checks that fetch and https.get both end in the patched Socket.prototype.connect; fetch carries
 * the socket's error as its cause.
 */
import { get } from 'node:https'
import { expect, it } from 'vitest'

it.each([
  ['fetch', () => fetch('http://localhost:4810/').catch((error: Error) => error.cause)],
  ['https.get', () => new Promise((resolve) => get('https://127.0.0.1:4811/').on('error', resolve))],
])('refuses %s to a port of `npm start`', async (_name, request) => {
  expect(String(await request())).toContain('Unit tests must not connect to port 481')
})
