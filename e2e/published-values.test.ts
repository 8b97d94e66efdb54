/*
 * Fills a note with many kinds of sections, corrects or deletes values in it as a doctor would,
 * and compares each output with what the page shows. `CORRECTED` and `DELETED` drive the edits
 * first, and their keys then serve as the list of texts that no output may still hold. The
 * comparison runs once for each layout, with one more edit in between.
 */
import { expect, it } from 'vitest'
import { everyKindSections } from '@services/sample/every-kind-note.ts'
import { pastSessions } from '@services/sample/past-sessions.ts'
import { openApp } from './harness/app.ts'
import { everyKindRun } from './harness/every-kind.ts'
import { publishNote } from './harness/outputs.ts'
import { workspaceOf } from './harness/workspace.ts'

/** What the doctor types over a value of each kind of section. */
const CORRECTED = {
  'Dry cough': 'Wheeze',
  'Known hypertension. No breathlessness, chest pain or blood in the sputum.': 'Smokes a pipe',
  Rash: 'Hives',
  'once a day in the morning': 'every evening',
  'No pus on the tonsils': 'Pus on the left',
  '100.4': '99.1',
  'Viral upper respiratory tract infection': 'Bacterial tonsillitis',
  'Paracetamol 650 mg': 'Ibuprofen 400 mg',
  'Gargle with warm salt water': 'Inhale steam',
  'If the fever goes on. Come at once with breathlessness or chest pain.': 'Unless well',
  Hypertension: 'Gout',
  '13.8': '11.2',
  'Complete blood count': 'Dengue serology',
  Appendectomy: 'Splenectomy',
  Monday: 'Friday',
  'Dr Sample Rao': 'Dr Leela Demo',
  Nebulisation: 'Oxygen',
}
/** By the button that the doctor presses beside it. */
const DELETED = {
  'Sore throat': 'Delete entry',
  'Type 2 diabetes': 'Delete entry',
  Chest: 'Delete row',
  'Go on as before': 'Delete row',
  CRP: 'Delete row',
  Tuesday: 'Delete row',
  '88': 'Remove vital',
  // Above the column's first value
  'After meal': 'Delete column',
}

/**
 * Each match should hold one whole value, since the edits look a field up by its complete text. A
 * kind of section whose elements are not matched here is neither found for an edit nor compared
 * with the outputs.
 */
const FIELDS = `textarea, input, h3, p, .kv-item [data-node-view-wrapper], .line-item-name, .line-item-attr-key,
  .line-item-attr-value, .follow-up-date, .follow-up-field-value, .ip-procedure-text, .ip-admission-field-value`

it('publishes, prints and copies every value as it is on screen, and nothing that was corrected or deleted', async () => {
  const app = await openApp()
  const { page, services } = app
  const { press, tab, note, footer, pickFromAddMenu } = workspaceOf(page)
  await page.setViewportSize({ width: 1300, height: 2500 })
  await tab('Clinical Notes').waitFor()
  const document_id = 'every-kind'
  await fetch(`${services.url}/voice/api/v1/documents`, {
    method: 'POST',
    headers: { authorization: 'Bearer access', 'x-timezone': 'UTC' },
    body: JSON.stringify({ session_id: pastSessions[0]!.id, type: 'notes', document_id }),
  })
  // Despite its name, `fail` serves here to script an answer: status 200 with a prepared run for
  // the document created above. The ids must agree, so both come from `document_id`.
  services.fail({ method: 'POST', path: '/agent/runs/', status: 200, body: everyKindRun(document_id) })
  await pickFromAddMenu('Convert to another template', 'SOAP Note')
  await tab('SOAP Note').and(page.locator('[aria-selected=true]')).waitFor()
  await note
    .and(page.locator('[contenteditable=true]'))
    .getByText(everyKindSections.at(-1)!.display_name)
    .waitFor()

  const fields = note.locator(FIELDS)
  // Reads the page anew on each call. Form controls keep their text in `value`, the other elements
  // in `textContent`.
  const shown = () =>
    fields.evaluateAll((all) =>
      all.map((field) => ('value' in field ? String(field.value) : field.textContent).trim()),
    )
  // Polls first, since an edit may still be rendering. Matches come in document order, with an
  // outer element before those inside it, so the last index picks the innermost of nested fields
  // with the same text. The index holds only until the next edit, so it is looked up for each one.
  async function fieldOf(value: string) {
    await expect.poll(shown).toContain(value)
    return fields.nth((await shown()).lastIndexOf(value))
  }
  for (const [value, correction] of Object.entries(CORRECTED)) {
    await (await fieldOf(value)).click()
    await page.keyboard.press('End')
    await page.keyboard.press('Shift+Home')
    await page.keyboard.type(correction)
    await expect.poll(shown).toContain(correction)
    // A list of medicines or diagnoses would cover the next field
    await tab('SOAP Note').click()
  }
  // `'88'` is an integer key, which JavaScript puts before the others, so the vital is removed
  // first wherever it is written in the object.
  for (const [value, title] of Object.entries(DELETED)) {
    const field = await fieldOf(value)
    await field.hover()
    // Climbs to the nearest ancestor that contains a button with this title, then presses that
    // button. For "Chest" this is the "Delete row" closest to it, not that of another row.
    await field.locator(`xpath=ancestor::*[.//*[@title="${title}"]][1]//*[@title="${title}"]`).click()
    await expect.poll(shown).not.toContain(value)
  }

  // Line breaks and spacing differ between a page and a PDF, so both sides are compared without
  // them: "Ibuprofen 400 mg" becomes "Ibuprofen400mg".
  const withoutSpace = (text: string) => text.replace(/[\s*]/g, '')
  for (const layout of ['standard', 'compact']) {
    // Empty fields are dropped, as every text contains the empty string and they would prove
    // nothing.
    const values = (await shown()).filter(Boolean)
    const outputs = await publishNote(app, 'Inhale steam')
    // The names as they were heard and generated stay with a medicine
    outputs.posted = outputs.posted.replace(/"(raw|original_drug)_name":".*?"/g, '')
    // These are searched for as plain substrings. A correction must therefore not contain any of
    // the old values, and `88` would be found within a longer number as well.
    const gone = Object.keys({ ...CORRECTED, ...DELETED })
    for (const [output, text] of Object.entries(outputs)) {
      const has = (value: string) => withoutSpace(text).includes(withoutSpace(value))
      expect(
        values.filter((value) => !has(value)),
        `Not ${output} (${layout})`,
      ).toEqual([])
      expect(gone.filter(has), `Still ${output} (${layout})`).toEqual([])
    }
    // Only the first pass goes on from here. It chooses the compact print before the pass that is
    // labelled compact, and appends to a field, so that the second publish has a new value to
    // carry: "Inhale steam twice".
    if (layout === 'compact') return
    await press('Print')
    await page.getByText('Print compact').click()
    // No printer is installed where this runs
    await page.getByText('Could not print the note').waitFor()
    await (await fieldOf('Inhale steam')).click()
    await page.keyboard.press('End')
    await page.keyboard.type(' twice')
    await footer.getByText('Saved').waitFor()
  }
})
