/*
 * Turns schemas into functions that either return nothing or throw. Each one comes from check,
 * which ties a schema to the heading of its error; the error carries both the readable list and
 * the raw problems. The parsed result is dropped, so callers go on with the value they passed in.
 */
import { en } from 'zod/v4/locales'
import * as z from 'zod/mini'
import { ValidationError } from '../errors'
import * as records from './records'

interface Problem {
  /**
   * Empty if the value itself is at fault and not a field in it, as with a bare session id.
   */
  path: PropertyKey[]
  message: string
}

// zod/mini has no default error messages.
const errorMessages = { error: en().localeError }

/**
 * Does not throw for invalid input; a valid value gives an empty list.
 */
export function problemsOf(schema: z.ZodMiniType, value: unknown): Problem[] {
  return z.safeParse(schema, value, errorMessages).error?.issues ?? []
}

/**
 * A path of models, 0, id is printed as "models.0.id: " before the message.
 */
export function describeProblems(problems: Problem[]): string {
  return problems
    .map(({ path, message }) => `  - ${path.length > 0 ? `${path.join('.')}: ` : ''}${message}`)
    .join('\n')
}

const check = (context: string, schema: z.ZodMiniType) => (value: unknown) => {
  const problems = problemsOf(schema, value)
  if (problems.length > 0)
    throw new ValidationError(`${context}:\n${describeProblems(problems)}`, { schemaIssues: problems })
}

/** Each method throws a ValidationError that lists every invalid field. */
export class RequestValidator {
  validateDiscoveryResponse = check('Invalid discovery response', records.discoveryDocument)
  validateCreateSessionRequest = check('Invalid CreateSessionRequest', records.createSessionRequest)
  validateCreateSessionResponse = check('Invalid CreateSessionResponse', records.sessionRecord)
  validateEndSessionRequest = check('Invalid EndSessionRequest', records.endSessionRequest)
  validateEndSessionResponse = check('Invalid EndSessionResponse', records.endSessionResponse)
  validateGetSessionStatusResponse = check('Invalid GetSessionStatusResponse', records.sessionStatusResponse)
  validatePatchSessionRequest = check('Invalid PatchSessionRequest', records.patchSessionRequest)
  validatePatchSessionResponse = check('Invalid PatchSessionResponse', records.patchSessionResponse)
  validateProcessTemplateResponse = check('Invalid ProcessTemplateResponse', records.processTemplateResponse)
  /**
   * The message is given twice because the first covers a value that is not a string, and the
   * second an empty one.
   */
  validateSessionId = check(
    'Invalid session ID',
    z.string('Session ID is required').check(z.minLength(1, 'Session ID is required')),
  )
}
