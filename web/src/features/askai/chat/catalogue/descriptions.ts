/*
 * Holds the text that tells the agent when to call each tool, what to pass and what the results
 * and error codes mean. Most of it is fixed wording, but part of edit_note is put together when
 * the module loads, from the payload shapes and the note's own table configs, so the column keys
 * it names follow those configs. The keys of TOOL_DESCRIPTIONS matter as well: the catalogue takes
 * its tool names from them. The texts also refer to other tools by name, so renaming one means
 * changing the key, its catalogue entry and schema, and each text that mentions it.
 */
import {
  examinationFindingsTableConfig,
  labInvestigationTableConfig,
  labResultTableConfig,
  medicationTableConfig,
  procedureTableConfig,
  referralTableConfig,
  vitalTableConfig,
  type TableConfig,
} from '@/features/note/blocks'
import type { SectionKind } from '@/features/note/sections'

/**
 * The section kinds whose payload has a shape of its own, in a shorthand meant for the agent; no
 * code parses it. describe joins each kind with its shape, in this order, so the text begins
 * 'NARRATIVE {markdown}; LIST {items: [text]}'. Hints such as YYYY-MM-DD and true/false are part
 * of what the agent reads. The keys also decide what ROW_COLUMNS must hold, because its type
 * excludes them: a section kind taken out of here has to be added there, or the code does not
 * compile.
 */
const PAYLOADS = {
  NARRATIVE: '{markdown}',
  LIST: '{items: [text]}',
  KEY_VALUE: '{items: [{key, value}]}',
  TABLE: '{headers: [{key, label}], rows}',
  DIAGNOSIS: '{rows: [{diagnosis, since, status, note}]}',
  FOLLOW_UP: '{date (YYYY-MM-DD), interval, notes}',
  IP_ADMISSION: '{recommended (true/false), procedures: [{procedure}], notes}',
}

/**
 * Lists a table's column keys in the order of its config. Keys are used rather than labels because
 * the agent addresses a cell by key, as in /sections/<i>/payload/rows/<j>/<column_key>. A column
 * flagged alwaysHidden or hiddenWhenEmpty is left out, so this text does not offer it to the
 * agent. With columns a, b and c, where b is hiddenWhenEmpty, the result is 'a, c'.
 */
const columnsOf = ({ columns }: TableConfig) =>
  columns
    .filter(({ alwaysHidden, hiddenWhenEmpty }) => !alwaysHidden && !hiddenWhenEmpty)
    .map(({ key }) => key)
    .join(', ')

/**
 * Covers the kinds that edit_note describes as taking {rows} keyed by column. The type asks for an
 * entry for each section kind without a shape in PAYLOADS, so a new kind does not compile until it
 * is described in one of the two. Columns read from a config reach the agent's text without an
 * edit here, but those of PATIENT_MEDICAL_HISTORY are written out, so a change to them must be
 * repeated by hand. describe puts '; ' between kinds, since the column lists already contain
 * commas.
 */
const ROW_COLUMNS: Record<Exclude<SectionKind, keyof typeof PAYLOADS>, string> = {
  MEDICATION_TABLE: columnsOf(medicationTableConfig),
  VITAL_TABLE: columnsOf(vitalTableConfig),
  LAB_RESULTS: columnsOf(labResultTableConfig),
  LAB_INVESTIGATIONS: columnsOf(labInvestigationTableConfig),
  PROCEDURES: columnsOf(procedureTableConfig),
  PATIENT_MEDICAL_HISTORY: 'condition, category, status, since, note',
  EXAMINATION_FINDINGS: columnsOf(examinationFindingsTableConfig),
  REFERRAL: columnsOf(referralTableConfig),
}

const describe = (kinds: Record<string, string>) =>
  Object.entries(kinds)
    .map((entry) => entry.join(' '))
    .join('; ')

/**
 * The tool descriptions sent to the agent. It relies on this wording, so change it together with the agent.
 */
export const TOOL_DESCRIPTIONS = {
  read_note:
    'Read a note as sections with keys, versions and, for tables, their columns, plus the list of all ' +
    'note tabs with the active one marked. Text the doctor typed outside any section is a NARRATIVE ' +
    'section with no display_name and key free-text-<n>; a note with no sections at all is one such ' +
    'narrative, free-text-0, holding the whole text. Call this before any edit_note call, every turn; ' +
    'never reuse content or versions from an earlier turn, the doctor may have switched or changed ' +
    'notes. Omit document_id for the open tab; pass section_keys to read only some sections. The notes ' +
    'list also holds two read-only documents, context (the notes the doctor wrote about the patient ' +
    'before the visit; its tab name is in the notes list) and transcript (the consultation): read them ' +
    'with that document_id, never edit them. The transcript was given to you at the start of the chat, ' +
    'so reading it returns only a notice; pass include_text true only if your context has no ' +
    'transcript. The Records tab cannot be read.',

  edit_note:
    'Suggest changes to a note as a JSON Patch (RFC 6902), addressed exactly as read_note returned it. ' +
    'Nothing in the note changes: each change appears in the note as a suggestion the doctor accepts or ' +
    'dismisses, so tell the doctor what you suggested and that they can accept it in the note; never ' +
    'say the note was changed. Always pass document_id from that read_note: the suggestions go to that ' +
    'note, opening its tab if the doctor has moved on. All ops are checked together; if one is invalid ' +
    'nothing is suggested (max 50). Ops: add, replace, remove, move, copy, test, plus three text ops ' +
    'that also take a path: str_replace {path, old, new} changes words inside a string (old is the ' +
    'words as they appear, plain text, no markdown syntax, and must occur once); insert_after {path, ' +
    'anchor, text} adds markdown blocks after the paragraph or list item holding the anchor words; ' +
    'append {path, text} adds markdown at the end. Paths: /sections/<i>/display_name; ' +
    '/sections/<i>/payload/rows/<j>/<column_key> for one cell (column keys and fixed options come from ' +
    "read_note; when a column lists no options write the doctor's words, e.g. 'twice a day', and the " +
    'note normalises them); /sections/<i>/payload/rows/- or /rows/<j> to add, replace or remove a row ' +
    '(value = {column_key: value}); /sections/<i>/payload/markdown or /payload/items/<k> for narrative ' +
    'text and list items; /sections/- or /sections/<i> to add a whole section of any kind (value = ' +
    '{display_name, kind, payload}) or move/copy one (from: /sections/<j>); ' +
    '/sections/<i>/payload/<field> for one field of a FOLLOW_UP or IP_ADMISSION section; append on ' +
    "/sections/- adds new sections from markdown ('## Title' starts one). Kinds and their payloads: " +
    `${describe(PAYLOADS)}; the other table kinds take {rows} keyed by column: ${describe(ROW_COLUMNS)}. ` +
    'Put content in the ' +
    'section of the kind it belongs to: add rows or items to an existing one, and create a section only ' +
    'when the note has none (a medicine is a MEDICATION_TABLE row, a referral a REFERRAL row, a ' +
    'follow-up a FOLLOW_UP section, vitals VITAL_TABLE rows). A free-text-<n> narrative takes ' +
    'str_replace, insert_after and replace on /payload/markdown only; it cannot be renamed, moved or ' +
    'removed. Put a test op on /sections/<i>/version for every section you change, and on /version when ' +
    'you add, move or copy sections, from the latest read_note. Every section of every kind can be ' +
    'added, edited and removed; the only exceptions are replacing the whole payload of a table kind ' +
    'other than TABLE (use row paths) and removing a diagnosis while renaming another in the same call ' +
    '(split them). Several cells of one row become one suggestion the doctor accepts cell by cell; a ' +
    'renamed diagnosis loses its catalog coding; added, moved and copied sections and removed rows and ' +
    'diagnoses are suggestions too; removing the only row of a table is suggested as removing its whole ' +
    "section. A change that cannot be suggested fails with reason 'not available as a suggestion yet'; " +
    "then ask the doctor to make it themselves. A 'stale' error returns the current content; an " +
    "'invalid_patch' error names the op and, for text, the places that matched. The result lists each " +
    'suggestion with an id and a summary; a new suggestion on the same text replaces the pending one. ' +
    'The result carries no versions: call read_note again before any further edit; it lists ' +
    'pending_suggestions until the doctor accepts or dismisses them. To add a medicine call ' +
    'search_medicine first and put its medication_id in the row; never invent one. To delete a whole ' +
    'section use remove_section. Only documents with access write can be changed: context and ' +
    "transcript fail with 'read_only', so ask the doctor to change them, or suggest the change in a " +
    'note.',

  search_medicine:
    'Search the medicine database by name. Returns up to 8 matches with medication_id and name. Call it ' +
    'before adding a medicine row or changing drug_name, and use the medication_id it returns.',

  remove_section:
    'Suggest removing a whole section from a note; free-text-<n> narratives are not sections and cannot ' +
    'be removed. Nothing is removed until the doctor accepts the suggestion in the note, so tell them ' +
    'you suggested it; never say it was removed. Pass document_id, section_key and base_version from ' +
    'the latest read_note. The result carries no version: call read_note again before any further edit. ' +
    'context and transcript are read-only and fail with read_only.',

  get_patient_context:
    'Read the patient as they are right now. Call it before you suggest, add or change a medicine, ' +
    'dose, investigation or follow-up, before you judge whether a lab value or vital is normal, and ' +
    "whenever your answer depends on the patient's age, sex or history. Once per reply is enough; it is " +
    'always current. Returns name, age and sex, and the context notes the doctor wrote (allergies, ' +
    'conditions, current medicines, history). Past sessions and records the doctor linked are not ' +
    'available to you yet; if asked about them, say so. Check every medicine you suggest against the ' +
    'allergies, conditions and current medicines in those context notes. If these details differ from ' +
    'the ones you were given at the start of the chat, the doctor corrected them: use these and mention ' +
    'the corrected value once. If there is no patient, or the age is missing and a dose depends on it, ' +
    'ask the doctor instead of assuming an adult; ask for weight when a dose depends on weight.',

  generate_pdf:
    'Turn HTML you write into a PDF file the doctor can download. You design the document: layout, ' +
    'colours, headings, tables and cards, in whatever style the doctor asks for. Call read_note first, ' +
    'and get_patient_context when the patient matters, and copy every clinical fact, medicine name, ' +
    'dose and number exactly as written; never invent, round or reword them. Pass html as a full ' +
    'document or a fragment, styled with a <style> block or inline styles. The page is A4, 794px wide ' +
    "with 40px side margins; page margins and a small 'AI-generated, please verify' footer are added " +
    'for you, so add neither. Keep the page background white. For a prescription, or when the doctor ' +
    "asks for their letterhead, pass letterhead true: the doctor's saved header and footer are then " +
    'added to every page, so do not draw a clinic header, doctor name block or signature area of your ' +
    'own. Scripts, links, forms, SVG, web fonts and images from the internet are removed: use system ' +
    'fonts, CSS shapes and data: images only. Keep table rows and cards short so they are not split ' +
    'across pages. It returns link: in the same reply, pass it unchanged as link to show_media_card ' +
    'with action download, so the doctor gets a download card. Never paste the link in your reply text. ' +
    'invalid_html means the html was empty or too long; pdf_failed means the file could not be made, so ' +
    'tell the doctor.',

  show_media_card:
    'Show a card in the chat under your reply: a title, a short description and, optionally, a file to ' +
    'download or a small picture. To hand over a PDF, pass the link from generate_pdf unchanged with ' +
    'action download; the card then shows a Download button. Without action, link is shown as a small ' +
    'picture and must be an https image, such as a QR code. The card is not a question, the doctor does ' +
    'not answer it: finish your reply with one short line about what the card holds.',

  list_saved_templates:
    "List the doctor's saved note templates (My Library), the same ones the + menu offers. Returns each " +
    "template's id and name. Show the names to the doctor and let them pick; never show ids and never " +
    'invent a template. To create a note from one, pass its id to create_note_from_template. If the ' +
    'doctor wants a template that is not here, call list_all_templates. templates_unavailable means the ' +
    'list could not be loaded: tell the doctor and offer to try again.',

  list_all_templates:
    'List every note template in the directory, with id, name, a short description and saved (true when ' +
    'it is already in My Library). Show the names to the doctor and let them pick; never show ids. A ' +
    'picked template with saved false must be added with add_template_to_library before ' +
    'create_note_from_template, so it also appears in the + menu. templates_unavailable means the list ' +
    'could not be loaded: tell the doctor and offer to try again.',

  add_template_to_library:
    "Add a template from list_all_templates to the doctor's My Library, the same as starring it on the " +
    'Templates screen; it then also appears in the + menu. Pass template_id from list_all_templates. ' +
    'already_saved true means nothing changed. save_failed carries the reason: tell the doctor and do ' +
    'not retry on your own. template_not_found means the id is not a real template.',

  create_note_from_template:
    'Create a new note from the consultation transcript using a template: a new tab opens and the note ' +
    'is written into it live, the same as Convert to another template in the + menu. Pass template_id ' +
    'from list_saved_templates, or from list_all_templates after add_template_to_library. Existing ' +
    'notes are not changed. status generating means the note is still being written: tell the doctor it ' +
    'is being generated in a new tab, never say it is done. document_id may be null until it lands; ' +
    'read_note lists the note once it has. Call once per note and never retry a generating result. ' +
    'session_not_ready means the visit has not ended: ask the doctor to end it first. no_transcript ' +
    'means there is nothing to generate from. generation_failed means the note could not be generated: ' +
    'tell the doctor.',

  create_blank_note:
    'Add an empty note tab and open it, the same as Add blank note in the + menu. Returns its ' +
    'document_id and name. The doctor writes in it; use edit_note on it only if the doctor asks you to ' +
    'fill it. session_not_ready means notes are still processing; create_failed means the note could ' +
    'not be made: tell the doctor.',
}
