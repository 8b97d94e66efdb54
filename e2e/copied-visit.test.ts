/*
 * Checks that copying an earlier visit brings over its texts and leaves those of today's note
 * alone. Both notes are generated from the same sample sections, but today's payloads are
 * reworded, so each text on the page shows which note it came from. The texts read from the
 * earlier note, passed through laterFields, give the expected result. Two routes are tried: from
 * the add menu into a tab of its own, and from Records into today's note.
 */
import { expect, it } from 'vitest'
import { everyKindSections } from '@services/sample/every-kind-note.ts'
import { pastSessions } from '@services/sample/past-sessions.ts'
import { publishedNote } from '@services/sample/records/published-note.ts'
import { dayMonthYear, localDayLabel } from '../common/local-day.ts'
import { openApp } from './harness/app.ts'
import { workspaceOf } from './harness/workspace.ts'

type Json = string | boolean | readonly Json[] | { readonly [key: string]: Json }

/** The same payload with another name, dose, value or remark in each place. */
function another(value: Json, key = ''): Json {
  if (typeof value === 'boolean') return !value
  // Inserts the word at the start, inside any bold marks, and after each colon with a space:
  // "**Plan**: rest" becomes "**Another Plan**: Another rest". A category stays as it is.
  if (typeof value === 'string')
    return key === 'category' ? value : value.replace(/^(\*\*)?|(?<=: )/g, '$1Another ')
  if (Array.isArray(value)) return value.map((one: Json) => another(one))
  const entries = Object.entries(value)
  return Object.fromEntries(
    entries.map(([name, one]) => [name, name === 'headers' ? one : another(one, name)]),
  )
}

// A copied paragraph gets a section of its own at the end, and a note keeps its own follow-up and admission
const LAST = ['NARRATIVE', 'FOLLOW_UP', 'IP_ADMISSION']
/**
 * How many texts at the end of the earlier note belong to the sections that are not copied into an
 * existing note.
 */
const FIELDS_KEPT = 5
/**
 * Kinds outside LAST get index -1 and so come first, in their old order because the sort is
 * stable. The order field is then renumbered to match.
 */
const earlierSections = everyKindSections
  .toSorted((a, b) => LAST.indexOf(a.kind) - LAST.indexOf(b.kind))
  .map((section, order) => ({ ...section, order }))
const todaysSections = earlierSections.map((one) => ({ ...one, payload: another(one.payload) }))
/**
 * The expected copies must hold no such text, or the split at the end of the test would count them
 * as today's.
 */
const isTodays = (text: string) => text === 'Yes' || text.startsWith('Another')

const MEASURED = ['100.4', '88', '132/84', '98', 'Normal', 'High']

/** What a copy of these fields says, this many days later. */
function laterFields(fields: string[], daysAgo: number): string[] {
  const day = new Date(Date.now() - daysAgo * 86_400_000)
  // For a visit 3 days ago, "88" becomes two texts, "88" and the day's label, while "5 days" stays
  // one text with "as of" and the date added.
  return fields.flatMap((text) => {
    if (MEASURED.includes(text)) return [text, localDayLabel(day)]
    return ['5 days', '2 days'].includes(text) ? `${text} as of ${dayMonthYear(day)}` : text
  })
}

it('copies every kind of section of an earlier visit, once, and leaves what the note says today', async () => {
  const { page, services } = await openApp()
  const { press, tab, note, pickFromAddMenu } = workspaceOf(page)
  // Reads form controls by their value and other elements by their text, in document order. Empty
  // ones become an empty array, which flatMap drops.
  const fields = (editor = note) =>
    editor
      .locator(
        `:is(textarea, input):not(.scribe-table-header *), p:not(th *), .kv-item > *, .line-item-name, .line-item-attr-value,
        .follow-up-date, .follow-up-field-value, .ip-admission-field-value, .ip-procedure-text`,
      )
      .evaluateAll((all) =>
        all.flatMap((one) => ('value' in one ? String(one.value) : one.textContent).trim() || []),
      )

  /** Generates a note in a past session. Returns how it was stored. */
  async function generate(session: number, document_name: string, sections: unknown[]): Promise<unknown> {
    const session_id = pastSessions[session]!.id
    const created = await fetch(`${services.url}/voice/api/v1/documents`, {
      method: 'POST',
      headers: { authorization: 'Bearer access', 'x-timezone': 'UTC' },
      body: JSON.stringify({ session_id, type: 'notes', document_name }),
    })
    const { document_id } = ((await created.json()) as { data: { document_id: string } }).data
    const events = [{ type: 'STATE_SNAPSHOT', snapshot: { document_id, sections } }, { type: 'RUN_FINISHED' }]
    const body = events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join('')
    // Despite its name, the call scripts a successful reply here. It has to be in place before the
    // page starts the run.
    services.fail({ method: 'POST', path: '/scribe/agent/runs/', times: 1, status: 200, body })
    await page.goto(new URL(`/session?id=${session_id}`, page.url()).href)
    await pickFromAddMenu('Convert to another template', 'Clinical Notes')
    // Matches the saved request by its raw JSON, where the document's id stands directly before
    // tiptap_json.
    const save = () =>
      services.log.find(({ body, status }) => status === 200 && body.includes(`${document_id}","tiptap_json`))
    await expect.poll(save).toBeDefined()
    return (JSON.parse(save()!.body) as { tiptap_json: unknown }).tiptap_json
  }

  const tiptap_json = await generate(2, 'Last visit', earlierSections)
  const earlier = await fields()
  // Publishes exactly what the app saved for the earlier visit, so Records must show the same
  // texts. The time is in seconds, hence the division.
  const published = { document_id: publishedNote.id, tiptap_json, published_at: Date.now() / 1000 }
  services.fail({ path: `/documents/${publishedNote.id}`, status: 200, body: { data: published } })
  await generate(0, 'Today', todaysSections)
  const todays = await fields()

  await pickFromAddMenu('Copy note from previous session', 'Visit on', 'Last visit')
  await tab('Last visit').and(page.locator('[aria-selected=true]')).waitFor()
  await expect.poll(() => fields()).toEqual(laterFields(earlier, pastSessions[2]!.daysAgo))

  await tab('Records').click()
  await page.getByRole('navigation', { name: 'Records' }).getByText('NalvoScribe').click()
  const record = page.getByRole('main').locator('.ProseMirror:visible')
  await record.getByText('Nebulisation').waitFor()
  // The record itself shows the texts without added dates; those appear only in a copy.
  expect(await fields(record)).toEqual(earlier)
  // The assistant leaves little room for the record. "132/84" must stay on one line.
  await press('Ask AI')
  await page.getByRole('button', { name: 'Collapse Ask AI' }).waitFor()
  const readings = record.locator('.vital-row').getByLabel('Value')
  const heights = await readings.evaluateAll((all) => all.map((one) => one.clientHeight))
  expect(new Set(heights).size).toBe(1)
  await press('Collapse Ask AI')

  const copied = laterFields(earlier, publishedNote.daysAgo).slice(0, -FIELDS_KEPT)
  // The second round repeats the same copy and must leave the note as the first round did, without
  // duplicates.
  for (const outcome of ['Copied to note, except', 'Nothing was changed']) {
    await press('Copy all sections to note')
    await page.getByRole('menuitem', { name: 'Today' }).click()
    const message = page.locator('[data-sonner-toast]').filter({ hasText: outcome })
    await message.getByText(/Not copied: \w/).waitFor()
    await tab('Today').and(page.locator('[aria-selected=true]')).waitFor()
    await expect.poll(async () => (await fields()).filter((text) => !isTodays(text))).toEqual(copied)
    expect((await fields()).filter(isTodays)).toEqual(todays)
    await tab('Records').click()
  }
})
