/*
 * Keeps an editable copy of the sample templates and sections and serves routes to list, create,
 * change and delete them. One generic route builder serves both kinds; it reaches the store
 * through a getter and a setter callback. Edits build a new array and hand it to the setter
 * instead of changing entries in place. A separate route drafts a template from an instruction
 * without saving it.
 */
import { randomUUID } from 'node:crypto'
import { sampleSections, sampleTemplates, type Section, type Template } from '../sample/templates.ts'
import { json, problem, type Route, type ServiceRequest } from '../service.ts'

/** The service's templates and sections, and those that the doctor makes. */
export class Templates {
  /**
   * Cloned so that each store starts from the same samples and its changes do not leak into the
   * shared constants.
   */
  templates: Template[] = structuredClone(sampleTemplates)
  sections: Section[] = structuredClone(sampleSections)

  get(id: string): Template | undefined {
    return this.templates.find((template) => template.id === id)
  }
}

export function templateRoutes(base: string, store: Templates): Route[] {
  return [
    ...editableList({
      path: `${base}/template/section`,
      noun: 'section',
      // A function rather than the array itself, because replace assigns a new array and a
      // captured one would go stale.
      list: () => store.sections,
      replace: (sections) => (store.sections = sections),
      // Picks the known fields by name, so an id or default flag in the body is ignored. Missing
      // texts become empty strings.
      fieldsOf: (body: Partial<Section>) => ({
        title: body.title ?? '',
        desc: body.desc ?? '',
        format: body.format ?? '',
        example: body.example ?? '',
      }),
    }),
    ...editableList({
      path: `${base}/template`,
      noun: 'template',
      list: () => store.templates,
      replace: (templates) => (store.templates = templates),
      fieldsOf: (body: Partial<Template>) => ({
        title: body.title ?? '',
        desc: body.desc ?? '',
        section_ids: body.section_ids ?? [],
      }),
    }),
    { method: 'POST', path: `${base}/template/ai-create-template`, answer: createFromInstruction },
  ]
}

/**
 * What the shared routes need to know of an entry: default marks a built-in one.
 */
interface Entry {
  id: string
  title: string
  default: boolean
}

/** CRUD routes for a list. The service's built-in entries are read-only. */
function editableList<T extends Entry>(options: {
  path: string
  noun: 'template' | 'section'
  list: () => T[]
  replace: (entries: T[]) => void
  fieldsOf: (body: Partial<T>) => Omit<T, 'id' | 'default'>
}): Route[] {
  const { path, noun, list, replace, fieldsOf } = options
  const nameless = problem(400, 'bad_request', `A ${noun} needs a title.`)
  // Returns the refusal to send, or null when the entry exists and may be changed. Existence is
  // checked first, so an unknown id gives 404 and a built-in one 403.
  const ownEntry = (id: string) => {
    const entry = list().find((one) => one.id === id)
    if (!entry) return problem(404, `${noun}_not_found`, `There is no ${noun} '${id}'.`)
    return entry.default ? problem(403, 'forbidden', `The service's own ${noun}s can't be changed.`) : null
  }
  return [
    { method: 'GET', path, answer: () => json({ items: list() }) },
    {
      method: 'POST',
      path,
      answer: (request) => {
        const fields = fieldsOf(request.json() as Partial<T>)
        // A title of spaces alone is refused as well, although an accepted title is stored
        // untrimmed.
        if (!(fields as unknown as Entry).title.trim()) return nameless
        const id = randomUUID()
        // The id and flag come after the fields, so they win over anything of the same name. The
        // false flag is what lets ownEntry permit later edits.
        replace([...list(), { ...fields, id, default: false } as unknown as T])
        return json({ [`${noun}_id`]: id, msg: `The ${noun} was created.` }, 201)
      },
    },
    {
      method: 'PATCH',
      path: `${path}/:id`,
      answer: (request) => {
        const id = request.params['id']!
        const refusal = ownEntry(id)
        if (refusal) return refusal
        // Fields go through the same defaults as on creation: a body with just a title empties the
        // description, so callers send the entry in full.
        const fields = fieldsOf(request.json() as Partial<T>)
        if (!(fields as unknown as Entry).title.trim()) return nameless
        // The entry's id, flag and place in the list survive, since the new fields contain neither
        // id nor default.
        replace(list().map((entry) => (entry.id === id ? { ...entry, ...fields } : entry)))
        return json({ [`${noun}_id`]: id, msg: `The ${noun} was updated.` })
      },
    },
    {
      method: 'DELETE',
      path: `${path}/:id`,
      answer: ({ params }) => {
        const id = params['id']!
        const refusal = ownEntry(id)
        if (refusal) return refusal
        replace(list().filter((entry) => entry.id !== id))
        return json({ [`${noun}_id`]: id, msg: `The ${noun} was deleted.` })
      },
    },
  ]
}

/** There is no model here: the result is the doctor's instruction followed by the sample template. */
async function createFromInstruction(request: ServiceRequest) {
  // An instruction with a sample file arrives as a multipart form, a plain instruction as JSON.
  // The two need different readers, so the content type decides before the body is touched.
  const isForm = request.headers['content-type']?.startsWith('multipart/form-data')
  const form = isForm ? await request.form() : null
  const instruction = form
    ? form.get('instruction')
    : (request.json() as { instruction?: string } | null)?.instruction
  const file = form?.get('file')
  if (!instruction && !file) return problem(400, 'bad_request', 'Give an instruction or a sample note.')
  // A form value can also be a file or null, and both count as no text here.
  const instructionText = typeof instruction === 'string' ? instruction : ''
  // The title is the first line, cut to 60 characters, or a fixed title when that line is empty.
  // An empty instruction is filtered out, so the sample text then stands without blank lines
  // before it. An uploaded file's content is not read.
  return json({
    title: instructionText.split('\n')[0]!.slice(0, 60) || 'Template from a file',
    template_instructions: [instructionText, sampleTemplates[0]!.desc].filter(Boolean).join('\n\n'),
  })
}
