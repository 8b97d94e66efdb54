/*
 * Keeps one doctor's list of remembered statements and checks each new or changed one before it is
 * stored. The handlers share the current lines, the texts of removed ones and the ids that edits
 * have retired. Adding and editing run the same check, against the lines with the same template
 * id, so a statement may appear again under another template.
 */
import { randomUUID } from 'node:crypto'
import type { MemoryLine } from '../sample/memory-lines.ts'
import { empty, json, problem, type Route, type ServiceRequest } from '../service.ts'
import type { Templates } from './templates.ts'

/**
 * Upper limits by category, compared with the number of lines that share a template id. With 10
 * template lines present, the next one is refused.
 */
const caps = { profile: 30, template: 10 }
const notFound = problem(404, 'not_found', 'There is no such memory.')
const isSimilar = (a: string, b: string) => a.toLowerCase() === b.toLowerCase()

/** One doctor's memories. An edit gives the line a new id, and a removed statement can't be added again. */
export function memoryLineRoutes(base: string, templates: Templates, initial: MemoryLine[]): Route[] {
  const path = `${base}/memory/lines`
  // Reassigned on each change and never altered in place, so the array passed in stays as it was.
  let lines = initial
  const removed: string[] = []
  const replacedIds = new Set<string>()

  // The title is looked up for each answer rather than stored, so it follows a renamed template.
  // It is null when no template is found.
  const shown = (line: MemoryLine) => ({
    ...line,
    template_name: templates.get(line.template_id ?? '')?.title ?? null,
  })

  // Returns the refusal, or null if the statement may be stored. A text of 300 characters passes
  // and one of 301 doesn't. Removed statements are compared across all templates, unlike the
  // duplicates, which the caller has already narrowed down.
  function refusalOf(statement: unknown, others: MemoryLine[]) {
    if (typeof statement !== 'string' || !statement || statement.length > 300)
      return problem(400, 'invalid_line', 'A memory has 1 to 300 characters.')
    if (others.some((line) => isSimilar(line.statement, statement)))
      return problem(409, 'duplicate', 'A similar memory exists.')
    if (removed.some((text) => isSimilar(text, statement)))
      return problem(409, 'previously_removed', 'A similar memory was removed.')
    return null
  }

  function list({ url }: ServiceRequest) {
    // A parameter that is absent matches every line; with both present, a line must match both.
    const fits = (line: MemoryLine, key: 'category' | 'template_id') =>
      !url.searchParams.has(key) || url.searchParams.get(key) === line[key]
    return json({
      lines: lines.filter((line) => fits(line, 'category') && fits(line, 'template_id')).map(shown),
    })
  }

  function add(request: ServiceRequest) {
    const { category, statement, template_id } = request.json() as MemoryLine
    const scope = lines.filter((line) => line.template_id === template_id)
    if (scope.length >= caps[category]) return problem(409, 'cap_reached', 'The limit is reached.')
    const refusal = refusalOf(statement, scope)
    if (refusal) return refusal
    const line: MemoryLine = {
      id: randomUUID(),
      statement,
      category,
      template_id,
      source: 'doctor',
      times_seen: 0,
      last_seen: new Date().toISOString(),
    }
    // Newest first, which is also the order of the listing.
    lines = [line, ...lines]
    return json(shown(line), 201)
  }

  function edit(request: ServiceRequest) {
    const id = request.params['id']!
    // Must come before the search: a replaced id is no longer among the lines and would otherwise
    // give a plain 404, hiding that a newer version exists.
    if (replacedIds.has(id)) return problem(409, 'line_not_current', 'This memory was replaced.')
    const old = lines.find((line) => line.id === id)
    if (!old) return notFound
    const { statement } = request.json() as MemoryLine
    // Leaves out the line itself, so correcting only its upper and lower case isn't refused as a
    // duplicate.
    const others = lines.filter((line) => line !== old && line.template_id === old.template_id)
    const refusal = refusalOf(statement, others)
    if (refusal) return refusal
    const edited: MemoryLine = { ...old, id: randomUUID(), statement, source: 'doctor' }
    // The edited line takes the place of the old one, so the order stays the same.
    lines = lines.map((line) => (line === old ? edited : line))
    replacedIds.add(id)
    return json(shown(edited))
  }

  function remove({ params }: ServiceRequest) {
    const old = lines.find((line) => line.id === params['id'])
    if (!old) return notFound
    lines = lines.filter((line) => line !== old)
    // Remembers the text, not the id, because a new attempt to add it would come with a new id.
    removed.push(old.statement)
    return empty()
  }

  return [
    { method: 'GET', path, answer: list },
    { method: 'POST', path, answer: add },
    { method: 'PATCH', path: `${path}/:id`, answer: edit },
    { method: 'DELETE', path: `${path}/:id`, answer: remove },
  ]
}
