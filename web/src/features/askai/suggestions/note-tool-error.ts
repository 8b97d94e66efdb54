type NoteToolErrorCode =
  | 'invalid_patch'
  | 'invalid_section'
  | 'stale'
  | 'read_only'
  | 'no_active_document'
  | 'note_busy'
  | 'templates_unavailable'
  | 'template_not_found'
  | 'save_failed'
  | 'session_not_ready'
  | 'tabs_unavailable'
  | 'create_failed'
  | 'no_transcript'
  | 'generation_failed'
  | 'invalid_html'
  | 'pdf_failed'

/** A tool's refusal. The message and the data are addressed to the agent, which receives them as the result. */
export class NoteToolError extends Error {
  override readonly name = 'NoteToolError'
  readonly code: NoteToolErrorCode
  readonly data: object | undefined

  constructor(code: NoteToolErrorCode, message: string, data?: object) {
    super(message)
    this.code = code
    this.data = data
  }
}

/** Refuses one operation of an edit. */
export const invalidPatch = (opIndex: number, reason: string, data?: object) =>
  new NoteToolError('invalid_patch', `Op ${opIndex}: ${reason}`, { op_index: opIndex, reason, ...data })
