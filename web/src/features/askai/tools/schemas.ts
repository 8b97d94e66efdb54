/** The JSON Schemas that the agent is given for the note tools. It reads the descriptions as instructions. */

type Schema = Record<string, unknown>
/**
 * Maps a field name to its schema. The builders below also read its keys, so one entry supplies
 * both the property and, if required, its name.
 */
type Properties = Record<string, Schema>

/**
 * Takes the type first and the description later, so that string and boolean can be named once and
 * reused. typed('string')() gives { type: 'string' }; with a text it gains a description. A
 * missing or empty description adds no key at all.
 */
const typed =
  (type: string | string[]) =>
  (description?: string): Schema => ({ type, ...(description && { description }) })
const string = typed('string')
const boolean = typed('boolean')
/**
 * Limits a string to a fixed list. The values come before the description, so a list such as
 * ACCESS can be used both with and without an explanation.
 */
const oneOf = (values: readonly string[], description?: string) => ({ ...string(description), enum: values })
/**
 * The items schema applies to every element. No length is set here, so a tool that needs limits
 * adds them around the result, as edit_note does for ops.
 */
const array = (items: Schema, description?: string) => ({ ...typed('array')(description), items })

/**
 * Derives the required list from the first map, so the two cannot drift apart: object({ a }, { b
 * }) requires a and describes both. With no required fields the key is left out, because older
 * drafts of JSON Schema do not allow an empty list. Unknown fields are not ruled out, which suits
 * results that may gain fields.
 */
const object = (required: Properties, optional: Properties = {}): Schema => ({
  type: 'object',
  ...(Object.keys(required).length > 0 && { required: Object.keys(required) }),
  properties: { ...required, ...optional },
})
/**
 * The same as object, but closed: a field that is not described fails validation, so a misspelt
 * argument is reported and not silently dropped. With no arguments it describes a tool that takes
 * an empty object.
 */
const input = (required: Properties = {}, optional: Properties = {}): Schema => ({
  ...object(required, optional),
  additionalProperties: false,
})

/**
 * The first six names are those of JSON Patch; the last three are additions for editing text. The
 * schema of an operation takes its enum from this list, so a name added here is offered to the
 * agent at once and needs code that carries it out. The const assertion keeps the literal names
 * for use as types.
 */
export const PATCH_OPS = [
  'add',
  'replace',
  'remove',
  'move',
  'copy',
  'test',
  'str_replace',
  'insert_after',
  'append',
] as const
/**
 * Inclusive: 50 operations pass and 51 are refused. The number reaches the agent as maxItems of
 * ops.
 */
export const MAX_OPS = 50

/**
 * Must match the values of access that read_note returns, both for the note itself and for each
 * entry of its notes list.
 */
const ACCESS = ['read', 'write']
/**
 * Shared by the pending suggestions of read_note and the results of edit_note and remove_section.
 * A change here alters all three, and its fields must be present in what those tools return.
 */
const suggestion = object({ id: string(), section_key: string(), summary: string() })
/**
 * The short form of a template, used in the saved list and in the replies to adding one or
 * creating a note from it. The full list describes its own entries, as they also say whether a
 * template is saved.
 */
const template = object({ id: string(), name: string() })
/**
 * One input for both adding a template and creating a note from it. Its description names the two
 * tools that supply the id, so it has to follow if either is renamed.
 */
const templateInput = input({
  template_id: string('The template id from list_saved_templates or list_all_templates.'),
})

/**
 * Describes one entry of the sections that read_note returns. The payload is a plain object whose
 * shape depends on kind, and only the description says how, so validation alone does not catch a
 * payload of the wrong shape. Columns is optional because sections other than tables have none.
 */
const section = object(
  {
    key: string(),
    version: string('Changes whenever this section changes.'),
    display_name: string(),
    kind: string(),
    payload: typed('object')('LIST: {items}; NARRATIVE: {markdown}; table kinds: {rows}.'),
  },
  {
    columns: array(
      object({ key: string(), label: string() }, { options: array(string()) }),
      'Table kinds only: the visible columns; options lists the allowed values of a fixed-choice column.',
    ),
  },
)

/**
 * Only op and path are required, because the other fields depend on op: str_replace needs old and
 * new, while move needs from. The schema cannot tell these apart, so the code that applies an edit
 * has to check them. The value has no type, since it may be a whole section, a table row or a
 * single string. Being closed, it refuses fields outside this set.
 */
const operation = input(
  {
    op: oneOf(PATCH_OPS),
    path: string(
      'JSON Pointer into the read_note document, e.g. /sections/1/payload/rows/0/dosage or /sections/0/payload/markdown.',
    ),
  },
  {
    value: {
      description:
        'add, replace, test: the value. A new section is {display_name, kind, payload}; a row is {column_key: value}. replace keeps the fields that the value leaves out, unless the name changes; "" empties one.',
    },
    from: string('move, copy: the section to take, e.g. /sections/2.'),
    old: string('str_replace: the exact words to replace, plain text.'),
    new: string('str_replace: the replacement. Empty deletes the words.'),
    anchor: string('insert_after: exact words that appear once at that path.'),
    text: string('insert_after, append: the markdown to add.'),
  },
)

/**
 * Keyed by tool name, with one schema for the arguments and one for the result. Arguments are
 * built with input and so are closed; results are built with object and stay open. The required
 * fields of a result are a promise: for read_note they have to agree with AgentNoteView, where
 * just notice and pending_suggestions may be missing. The base_versions argument is written out by
 * hand because its keys are section keys, which are not known beforehand, so any key is accepted
 * as long as its value is a string. The descriptions steer the agent, so changing their wording
 * can change its behaviour.
 */
export const NOTE_TOOL_SCHEMAS = {
  read_note: {
    inputSchema: input(
      {},
      {
        document_id: string(
          'The document to read, from the notes list: a note id, context or transcript. Omit for the tab that is open.',
        ),
        section_keys: array(string(), 'Read just these sections; versions still cover the whole note.'),
        include_text: boolean(
          'transcript only: return its text even though it was given to you at the start of the chat. Use only when your context has no transcript.',
        ),
      },
    ),
    outputSchema: object(
      {
        document_id: string(),
        name: string(),
        version: string('Changes whenever anything in the note changes.'),
        mounted: boolean('False when the note is not open and was read from storage.'),
        access: oneOf(ACCESS, 'read: you can never change this document; write: you may suggest changes.'),
        sections: array(
          section,
          'In document order. Text outside every section is a NARRATIVE section with no display_name and key free-text-<n>; a note with no sections is one such narrative, free-text-0.',
        ),
        notes: array(
          object({ document_id: string(), name: string(), access: oneOf(ACCESS), active: boolean() }),
        ),
      },
      {
        notice: string('Something you must follow about this read, such as using a copy you already have.'),
        pending_suggestions: array(
          suggestion,
          'Suggestions the doctor has not accepted or dismissed yet; sections do not include them.',
        ),
      },
    ),
  },
  edit_note: {
    inputSchema: input(
      {
        document_id: string(
          'The document_id returned by the read_note this edit is based on. The edit goes to that note even if the doctor has switched to another tab.',
        ),
        ops: {
          ...array(operation, 'The changes, applied together or not at all.'),
          minItems: 1,
          maxItems: MAX_OPS,
        },
      },
      {
        base_version: string(
          'The note version from the latest read_note. Needed when adding, moving or copying sections; a test op on /version does the same.',
        ),
        base_versions: {
          type: 'object',
          description:
            '{section_key: version} for every section you change; a test op on /sections/<i>/version does the same.',
          additionalProperties: string(),
        },
      },
    ),
    outputSchema: object(
      {
        document_id: string('The note the suggestions were added to.'),
        status: oneOf(
          ['suggested'],
          'The note itself has not changed; the doctor accepts or dismisses each suggestion.',
        ),
        suggestions: array(suggestion),
      },
      {
        superseded: array(string(), 'Ids of earlier pending suggestions these replaced.'),
        warnings: array(string(), 'Parts of the request that were ignored; tell the doctor.'),
      },
    ),
  },
  search_medicine: {
    inputSchema: input({ query: string('The medicine name, brand or generic, as the doctor said it.') }),
    outputSchema: object({
      matches: array(object({ medication_id: string(), name: string() }, { subtitle: string() })),
    }),
  },
  remove_section: {
    inputSchema: input({
      document_id: string('The document_id returned by the read_note this removal is based on.'),
      section_key: string('The key of the section to remove, from read_note.'),
      base_version: string('The note version from the latest read_note.'),
    }),
    outputSchema: object(
      {
        document_id: string('The note the removal was suggested in.'),
        status: oneOf(
          ['suggested'],
          'The section is still there; the doctor accepts or dismisses the removal.',
        ),
        suggestions: array(suggestion),
      },
      { superseded: array(string(), 'Ids of earlier pending suggestions this replaced.') },
    ),
  },
  get_patient_context: {
    inputSchema: input(),
    outputSchema: object({
      patient: {
        type: ['object', 'null'],
        description: 'The patient as they are now; null when no patient is selected.',
        properties: { name: string(), age: { type: 'number' }, sex: string() },
      },
      context_note: {
        ...object({ document_id: string(), markdown: string() }),
        description: 'The context notes the doctor wrote for this visit; read-only.',
      },
    }),
  },
  generate_pdf: {
    inputSchema: input(
      { html: string('The whole document as HTML with its own styles, a full page or a fragment.') },
      {
        file_name: string('A short file name without spaces, e.g. discharge-summary. .pdf is added for you.'),
        letterhead: boolean(
          "true for a prescription, or when the doctor asks for their letterhead: adds the doctor's saved header and footer to every page.",
        ),
      },
    ),
    outputSchema: object(
      {
        link: string(
          'Where the file is kept. Pass it unchanged to show_media_card; it is not a web address.',
        ),
        file_name: string('The name the file is saved under.'),
      },
      {
        letterhead_added: boolean(
          'false when letterhead was not asked for or the doctor has none saved; say so if they asked for it.',
        ),
        notice: string('What to do before you hand over the file.'),
      },
    ),
  },
  list_saved_templates: {
    inputSchema: input(),
    outputSchema: object({ templates: array(template, "The doctor's My Library, in their order.") }),
  },
  list_all_templates: {
    inputSchema: input(),
    outputSchema: object({
      templates: array(
        object(
          { id: string(), name: string(), saved: boolean('true when it is already in My Library.') },
          { description: string('What the template is for, shortened.') },
        ),
      ),
    }),
  },
  add_template_to_library: {
    inputSchema: templateInput,
    outputSchema: object({
      saved: boolean('The template is in My Library.'),
      already_saved: boolean('true when it was there already and nothing changed.'),
      template,
    }),
  },
  create_note_from_template: {
    inputSchema: templateInput,
    outputSchema: object(
      {
        status: oneOf(
          ['generating', 'ready'],
          'generating: still being written in its tab; ready: finished already.',
        ),
        stream_id: string('The tab the note is being written in.'),
        template,
      },
      {
        document_id: typed(['string', 'null'])('The note id once it is known; null until then.'),
        notice: string('What the new note lacks; tell the doctor.'),
      },
    ),
  },
  create_blank_note: {
    inputSchema: input(),
    outputSchema: object({
      document_id: string('The new note, open on screen.'),
      name: string('The tab name, e.g. Note 2.'),
    }),
  },
}
