/**
 * Validators for the tools' arguments. Each returns its input, or throws a message that tells the agent what
 * to send.
 */
import { isRecord } from '@common/is-record.ts'

type Args = Record<string, unknown>
/**
 * Receives the whole argument object too, so that a rule for one key can depend on another, as the
 * second link rule of the media card does with action.
 */
type Test = (value: unknown, args: Args) => boolean
type Rule = [key: string, test: Test, message: string]

const isString = (value: unknown) => typeof value === 'string'
const isBoolean = (value: unknown) => typeof value === 'boolean'
/**
 * Accepts a string of spaces, which isWritten refuses: ' ' passes as a document_id but not as
 * html.
 */
const isFilled = (value: unknown) => isString(value) && value !== ''
const isWritten = (value: unknown) => isString(value) && value.trim() !== ''
const isStringList = (value: unknown) => Array.isArray(value) && value.every(isString)
/**
 * Only undefined counts as left out. A null goes on to the test, so base_versions: null is
 * refused.
 */
const optional = (test: (value: unknown) => boolean) => (value: unknown) => value === undefined || test(value)
const optionalString = (key: string): Rule => [key, optional(isString), `${key} must be a string`]
const optionalBoolean = (key: string): Rule => [key, optional(isBoolean), `${key} must be true or false`]

function requireObjectArgs(input: unknown): Args {
  if (!isRecord(input)) throw new Error('The input must be an object')
  return input
}

/**
 * Rules run in the order given and the first failure throws, so the agent gets one message at a
 * time. Keys without a rule pass through unchecked, and the result is the input object itself, not
 * a copy.
 */
const checking =
  (...rules: Rule[]) =>
  (input: unknown): Args => {
    const args = requireObjectArgs(input)
    for (const [key, test, message] of rules) if (!test(args[key], args)) throw new Error(message)
    return args
  }

const DOCUMENT_ID: Rule = [
  'document_id',
  isFilled,
  'document_id is required: the document_id of the note you read',
]
const MEDIA_CARD_TEXT_FIELDS = ['description', 'banner_text', 'tags_text', 'link']

/**
 * The default turns an undefined input into {}, so a tool without arguments can be called with
 * none. Other values still have to be an object: [] is refused.
 */
export const parseOptionalObjectArgs = (input: unknown = {}) => requireObjectArgs(input)

export const parseReadNoteArgs = checking(
  optionalString('document_id'),
  ['section_keys', optional(isStringList), 'section_keys must be an array of strings'],
  optionalBoolean('include_text'),
)

/**
 * Only the outer shape is checked here. The content of each op is left to the tool, which can
 * compare it with the note.
 */
export const parseEditNoteArgs = checking(
  DOCUMENT_ID,
  optionalString('base_version'),
  ['base_versions', optional(isRecord), 'base_versions must be an object of section key to version'],
  ['ops', Array.isArray, 'ops must be an array'],
)

export const parseSearchMedicineArgs = checking(['query', isWritten, 'query must be a medicine name'])

/**
 * A base_version must be present but may be empty: '' passes here and is left for the tool to
 * judge.
 */
export const parseRemoveSectionArgs = checking(
  DOCUMENT_ID,
  ['section_key', isFilled, 'section_key must be a section key'],
  ['base_version', isString, 'base_version must be a string'],
)

export const parseGeneratePdfArgs = checking(
  ['html', isWritten, 'html must be the document as an HTML string'],
  optionalString('file_name'),
  optionalBoolean('letterhead'),
)

/**
 * The key link has two rules. With { title: 'T', action: 'download' } the first passes, since a
 * missing link is allowed, and the last one then throws because action needs it. Without action,
 * link may stay out.
 */
export const parseMediaCardArgs = checking(
  ['title', isWritten, 'title must be a short heading'],
  ...MEDIA_CARD_TEXT_FIELDS.map(optionalString),
  ['action', optional((action) => action === 'download'), 'action must be download or left out'],
  [
    'link',
    (link, { action }) => action !== 'download' || isFilled(link),
    'link is required with action download: the link from generate_pdf',
  ],
)

export const parseTemplateIdArgs = checking([
  'template_id',
  isWritten,
  'template_id is required: an id from list_saved_templates or list_all_templates',
])
