/** The assistant of `npm start`. It has no model: a keyword picks a script, which then uses the real tools. */
import { escapeHtml } from '../../../common/escape-html.ts'
import type { Json, ReplyScript, ToolResult, Turn } from './turn.ts'

/**
 * `linesOf` reads the payload as rows, items or markdown, in that order of preference.
 */
interface Section {
  version: string
  display_name: string
  kind: string
  payload: { markdown?: string; items?: (string | Json)[]; rows?: Json[] } & Json
}

interface Note {
  document_id: string
  name: string
  sections: Section[]
}

/**
 * Each `value` is sent as a question, so it must contain a keyword from `SCRIPTS`; "Make a PDF of
 * this note for the patient" matches `/pdf/i`.
 */
export const greeting = {
  text: 'I am a scripted stand-in for the assistant. These show what it can do with the open note.',
  suggestions: [
    { label: 'Summarise this note', value: 'Summarise this note' },
    { label: 'Suggest changes', value: 'Suggest changes to this note' },
    { label: 'Make a PDF', value: 'Make a PDF of this note for the patient' },
    { label: 'Ask me questions', value: 'Ask me questions' },
  ],
}

/** Runs the script with a tool's value, or tells the doctor why there is none. */
async function ifDone<T>(
  turn: Turn,
  result: ToolResult<T>,
  next: (value: T) => Promise<void>,
): Promise<void> {
  if (!result.isError) return next(result.structuredContent)
  await turn.type(`That did not work: ${String((result.structuredContent as Json)['message'])}`)
}

/**
 * Reads the note afresh for every question, so a script sees its current state. If reading fails,
 * the script does not run and the doctor gets the error message.
 */
const withNote =
  (script: (turn: Turn, note: Note) => Promise<void>): ReplyScript =>
  async (turn) =>
    ifDone(turn, await turn.callTool<Note>('read_note'), (note) => script(turn, note))

/**
 * Turns a section into plain lines, one for each row or item, while markdown stays a single entry.
 * Blank entries are dropped, so an empty array means that the section has nothing to show.
 */
function linesOf({ payload }: Section): string[] {
  const entries = payload.rows ?? payload.items ?? [payload.markdown ?? payload]
  // Keeps non-empty strings whose key does not look like an identifier or code. A row with
  // `drug_name` "Cetirizine", `medication_id` "m1" and `dosage` "1 tablet" becomes "Cetirizine, 1
  // tablet".
  const cellsOf = (entry: Json) =>
    Object.entries(entry).flatMap(([key, value]) =>
      typeof value === 'string' && value && !/id$|code|icd|category/i.test(key) ? [value] : [],
    )
  return entries
    .map((entry) =>
      (typeof entry === 'string' ? entry : cellsOf(entry).join(', ')).replaceAll('**', '').trim(),
    )
    .filter(Boolean)
}

const summarise = withNote(async (turn, { name, sections }) => {
  const filled = sections.filter((section) => linesOf(section).length > 0)
  const points = filled.map((section) => `- **${section.display_name || 'Text'}:** ${linesOf(section)[0]}`)
  await turn.type(
    points.length > 0 ? `**${name}** in short:\n\n${points.join('\n')}` : `**${name}** is empty.`,
  )
})

const suggestChanges = withNote(async (turn, { document_id, sections }) => {
  const ops: Json[] = []
  // Puts a test of the version that was read before each change, so that the tool can detect a
  // section that has changed since. The index must exist in `sections`; both callers make sure of
  // that.
  const edit = (index: number, op: string, path: string, rest: Json) =>
    ops.push(
      { op: 'test', path: `/sections/${index}/version`, value: sections[index]!.version },
      { op, path: `/sections/${index}/payload/${path}`, ...rest },
    )
  const narrative = sections.findIndex(({ kind }) => kind === 'NARRATIVE')
  // Without a narrative section the index is -1, so `text` is undefined and neither edit below
  // runs.
  const text = sections[narrative]?.payload.markdown
  if (text?.includes('No breathlessness'))
    edit(narrative, 'str_replace', 'markdown', { old: 'No breathlessness', new: 'No wheeze, breathlessness' })
  else if (text !== undefined) edit(narrative, 'replace', 'markdown', { value: `${text}\n\nDoes not smoke.` })

  const prescription = sections.findIndex(({ kind }) => kind === 'MEDICATION_TABLE')
  if (prescription >= 0) {
    // If the search fails or finds nothing, there is no first match: the default name is used and
    // `medication_id` is undefined, which JSON leaves out.
    const found = await turn.callTool<{ matches?: Json[] }>('search_medicine', { query: 'Cetirizine' })
    const { medication_id, name = 'Cetirizine 10 mg Tablet' } = found.structuredContent.matches?.[0] ?? {}
    const value = {
      drug_name: name,
      medication_id,
      dosage: '1 tablet',
      frequency: 'At bedtime',
      duration: '5 days',
    }
    // In a JSON Patch path, `-` means the position after the last row, so existing rows stay
    // untouched.
    edit(prescription, 'add', 'rows/-', { value })
  }
  if (ops.length === 0) return turn.type('This note has no text or prescription that I could change.')
  await ifDone(
    turn,
    await turn.callTool<{ suggestions?: Json[] }>('edit_note', { document_id, ops }),
    (result) => {
      const list = (result.suggestions ?? []).map(({ summary }) => `- ${String(summary)}\n`).join('')
      return turn.type(`I suggested these changes:\n\n${list}\nAccept or dismiss them in the note.`)
    },
  )
})

const makePdf = withNote(async (turn, { name, sections }) => {
  const parts = sections.map((section) => {
    // Note text goes into markup here, so it is escaped; a value such as "BP < 120" would
    // otherwise be read as HTML.
    const items = linesOf(section).map((line) => `<li>${escapeHtml(line)}</li>`)
    return `<h2>${escapeHtml(section.display_name)}</h2><ul>${items.join('')}</ul>`
  })
  const style = 'body { font: 14px sans-serif } h2 { font-size: 15px; color: #12504a }'
  const html = `<style>${style}</style><h1>${escapeHtml(name)}</h1>${parts.join('')}`
  const made = await turn.callTool<{ link: string }>('generate_pdf', { html, file_name: 'Visit summary' })
  await ifDone(turn, made, async ({ link }) => {
    await turn.callTool('show_media_card', {
      title: 'Visit summary',
      description: 'A copy of the note for the patient.',
      tags_text: name,
      banner_text: 'PDF ready',
      action: 'download',
      link,
    })
    await turn.type('Here is the note as a PDF.')
  })
})

/**
 * The value is the label in lower case, so "In 3 days" is submitted as "in 3 days".
 * `Conversation.answer` uses it to find the label again.
 */
const options = (...labels: string[]) => labels.map((label) => ({ label, value: label.toLowerCase() }))

/** One of each kind of elicitation; each answer triggers the next. */
const QUESTIONS: [component: string, input: Json & { text: string }, hints?: Json][] = [
  [
    'pills',
    { text: 'When should the patient come back?', options: options('In 3 days', 'In a week', 'If worse') },
  ],
  ['multi', { text: 'Which tests would you like?', options: options('Blood count', 'CRP', 'Chest X-ray') }],
  ['mobile_number', { text: 'Your mobile number' }, { pattern: '^\\d{10}$', maxLength: 10 }],
  ['otp', { text: 'The code (any six digits)' }, { pattern: '^\\d{6}$', minLength: 6, maxLength: 6 }],
]

async function askNext(turn: Turn): Promise<void> {
  // Progress is not stored; it follows from the component that was just answered. With no result
  // the index is -1 and the first question is asked; after `otp`, index 3, there is no next one.
  // Component names must therefore stay unique in the list.
  const answered = QUESTIONS.findIndex(([component]) => component === turn.question.toolResult?.['component'])
  const next = QUESTIONS[answered + 1]
  if (next) turn.ask(...next)
  else await turn.type('Thank you, that was my last question.')
}

/**
 * The first match wins, so the order matters: "Add a summary" runs `suggestChanges`, because `add`
 * is tested before `summar`.
 */
const SCRIPTS: [keywords: RegExp, script: ReplyScript][] = [
  [/pdf/i, makePdf],
  [/suggest|change|add/i, suggestChanges],
  [/summar/i, summarise],
  [/ask me/i, askNext],
]

export const scriptedAssistant: ReplyScript = (turn) => {
  const { text, files, toolResult } = turn.question
  // An answer to an elicitation comes first, because it continues the series of questions whatever
  // its text says. Files come next, so text sent along with them picks no script.
  if (toolResult) return askNext(turn)
  if (files.length > 0)
    return turn.type(`I received ${files.length} file(s), but as a stand-in I cannot read them.`)
  const script = SCRIPTS.find(([keywords]) => keywords.test(text))?.[1]
  if (script) return script(turn)
  return turn.type(
    'I only follow scripts. Ask me to **summarise** the note, **suggest** changes or make a **PDF**.',
  )
}
