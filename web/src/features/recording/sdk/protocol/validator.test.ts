/*
 * Checks the validators through a table of calls, each paired with the exact text it must raise,
 * or with null if the value must pass. The order of the lines and the library's default English
 * wording are therefore part of what is tested.
 */
import { expect, it } from 'vitest'
import { ValidationError } from '../errors'
import { RequestValidator } from './validator'

const validator = new RequestValidator()
/**
 * Returns the error's text, or null if nothing was thrown. An error of any other class fails the
 * test at once.
 */
const messageOf = (check: () => void) => {
  try {
    check()
  } catch (error) {
    expect(error).toBeInstanceOf(ValidationError)
    return (error as Error).message
  }
  return null
}
/**
 * Valid as it stands. The cases copy it and change or add one field, so a failure can only come
 * from that field.
 */
const session = {
  session_id: 'sc-1',
  status: 'created',
  created_at: '',
  expires_at: '',
  upload_url: { uploadData: {} },
}

// The last two rows must pass: one has a field that the schema does not list, the other is an
// empty patch.
it.each([
  [
    () =>
      validator.validateCreateSessionRequest({
        templates: ['a', 'b', 'c'],
        upload_type: '',
        communication_protocol: 'http',
      }),
    'Invalid CreateSessionRequest:\n' +
      '  - templates: templates cannot have more than 2 items\n' +
      '  - upload_type: upload_type is required',
  ],
  [
    () => validator.validateEndSessionRequest({ audio_files_sent: -1, audio_files_uploaded: 1.5 }),
    'Invalid EndSessionRequest:\n' +
      '  - audio_files_sent: audio_files_sent must be a non-negative integer\n' +
      '  - audio_files_uploaded: audio_files_uploaded must be a non-negative integer',
  ],
  [
    () => validator.validateCreateSessionResponse({ ...session, upload_url: '' }),
    'Invalid CreateSessionResponse:\n  - upload_url: upload_url is required',
  ],
  [() => validator.validateSessionId(''), 'Invalid session ID:\n  - Session ID is required'],
  [
    () => validator.validatePatchSessionResponse({ session_id: 'a', status: 5, message: '' }),
    'Invalid PatchSessionResponse:\n  - status: Invalid input: expected string, received number',
  ],
  [() => validator.validateCreateSessionResponse({ ...session, more: 1 }), null],
  [() => validator.validatePatchSessionRequest({}), null],
])('lists every invalid field (%#)', (check, message) => {
  expect(messageOf(check)).toBe(message)
})
