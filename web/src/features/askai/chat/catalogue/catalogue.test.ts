import { expect, it } from 'vitest'
import * as parse from './arguments'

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
  expect(() => check(input)).toThrow(message)
})

it('leaves an empty version for the tool to judge', () => {
  const input = { document_id: 'd', section_key: 's', base_version: '' }
  expect(parse.parseRemoveSectionArgs(input)).toBe(input)
})
