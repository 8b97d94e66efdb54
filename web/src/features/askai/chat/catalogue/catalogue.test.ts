/*
 * Tests the argument validators directly, then runs one tool through the catalogue to see what its
 * telemetry wrapper logs. The tool test uses the real note tools, so it covers the way from the
 * lazy import to the rethrown error.
 */
import { expect, it, vi } from 'vitest'
import { telemetry } from '@/core/telemetry'
// Preloaded, since on a busy machine the import could exceed a test's timeout
import '../../tools'
import * as parse from './arguments'
import { clientToolsFor } from './client-tools'

it.each([
  [parse.parseOptionalObjectArgs, [], 'The input must be an object'],
  [parse.parseReadNoteArgs, { section_keys: ['a', 1] }, 'section_keys must be an array of strings'],
  [parse.parseEditNoteArgs, { document_id: '', ops: [] }, 'document_id is required'],
  [parse.parseEditNoteArgs, { document_id: 'd', base_versions: null }, 'base_versions must be an object'],
  [parse.parseGeneratePdfArgs, { html: ' ' }, 'html must be the document as an HTML string'],
  [parse.parseMediaCardArgs, { title: 'T', banner_text: {} }, 'banner_text must be a string'],
  [parse.parseMediaCardArgs, { title: 'T', action: 'open' }, 'action must be download or left out'],
  [parse.parseMediaCardArgs, { title: 'T', action: 'download' }, 'link is required with action download'],
])('refuses invalid arguments (%#)', (check, input, message) => {
  // toThrow with a string looks for a substring, so a case may give just the start of a longer
  // message.
  expect(() => check(input)).toThrow(message)
})

it('leaves an empty version for the tool to validate', () => {
  const input = { document_id: 'd', section_key: 's', base_version: '' }
  // toBe compares identity, which also holds the validator to returning its input rather than a
  // copy.
  expect(parse.parseRemoveSectionArgs(input)).toBe(input)
})

it("logs a tool's outcome without its content, and rethrows its error", async () => {
  const log = vi.spyOn(telemetry, 'log')
  const { run } = clientToolsFor('session').find(({ name }) => name === 'edit_note')!
  const context = { requestId: 1, signal: new AbortController().signal, progress: () => {} }
  // The text stands for patient content, which must not reach telemetry.
  const ops = [{ op: 'append', path: '/sections/-', text: 'Ravi smokes.' }]
  await expect(run({ document_id: 'gone', ops }, context)).rejects.toMatchObject({
    code: 'no_active_document',
  })
  // The properties are compared as a whole, so an added key that carried the op's text would fail
  // the test. The ops show up only as ops_count: 1.
  expect(log).toHaveBeenCalledWith({
    name: 'ask_ai_tool',
    properties: {
      session_id: 'session',
      tool: 'edit_note',
      document_id: 'gone',
      ops_count: 1,
      ok: false,
      code: 'no_active_document',
      duration_ms: expect.any(Number) as number,
    },
  })
})
