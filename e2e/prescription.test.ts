/*
 * Writes a prescription of five sections after a single click into an empty note, publishes it,
 * and compares the outputs with what the note showed. Sections are added by slash command and
 * filled from field to field. Keystrokes go to whatever has the focus, so the helpers wait for a
 * focused field or a listed option before they go on. At the end the posted data shows how the
 * typed shorthand was understood.
 */
import type { Locator } from 'playwright-core'
import { expect, it } from 'vitest'
import { openApp } from './harness/app.ts'
import { publishNote } from './harness/outputs.ts'
import { workspaceOf } from './harness/workspace.ts'

it('a doctor writes a prescription in an empty note with the keyboard alone', async () => {
  const app = await openApp()
  const { page, services } = app
  const { tab, note, pickFromAddMenu } = workspaceOf(page)
  // A small window makes the medication table wider than its space, which the scrolling check
  // further down needs.
  await page.setViewportSize({ width: 1024, height: 660 })
  await tab('Clinical Notes').waitFor()
  await pickFromAddMenu('Add blank note')
  // Without this wait, the click could land in the note that was open before.
  await tab('Note 1').and(page.locator('[aria-selected=true]')).waitFor()
  await note.click()

  const type = (text: string) => page.keyboard.type(text)
  const keys = async (...names: string[]) => {
    for (const name of names) await page.keyboard.press(name)
  }
  // Matches the control only while it has the focus, so waiting for it means waiting for the
  // focus.
  const focused = (control: Locator) => control.and(page.locator(':focus'))
  const field = (label: string) => focused(note.getByLabel(label, { exact: true })).waitFor()
  const listed = (name: string) => page.getByRole('option', { name }).first().waitFor()

  // Presses Tab until the control has the focus, and not at all if it has it already. After 21
  // presses without success it throws, so a focus trap ends in a clear message instead of an
  // endless loop.
  async function tabTo(control: Locator) {
    for (let presses = 0; !(await focused(control).count()); presses++) {
      if (presses > 20) throw new Error(`Tab does not reach ${control.toString()}`)
      await keys('Tab')
    }
  }
  // Enter is pressed only once the title is listed, as it would otherwise act on an incomplete
  // query.
  async function addSection(query: string, title: string) {
    await type(`/${query}`)
    await listed(title)
    await keys('Enter')
  }
  // Expects the focus to be in the field already, so it also checks that adding a section or row
  // puts it there.
  async function search(label: string, query: string, name: string) {
    await field(label)
    await type(query)
    await listed(name)
    await keys('ArrowDown', 'Enter')
  }
  // Tab comes before each text, so the focus must start in the cell before the first one to be
  // filled.
  async function fillCells(...texts: string[]) {
    for (const text of texts) {
      await keys('Tab')
      await type(text)
    }
  }

  await addSection('vit', 'Vitals')
  await field('Select vital')
  await keys('Enter', 'ArrowDown', 'ArrowDown', 'Enter')
  await field('Value')
  await type('98')
  // Leaves the value and returns to it. The next text must replace "98": the posted value is
  // "101.2", not "98101.2".
  await keys('Shift+Tab', 'Tab')
  await type('101.2')
  await tabTo(note)

  await addSection('diag', 'Diagnosis')
  await type('bronch')
  await listed('Acute bronchitis')
  await keys('ArrowDown', 'Enter')
  // Each line break is typed as Enter. "sev" picks the severity and "mi" its value, posted as
  // "Mild".
  await type('sev\nmi\n')
  // Enter on a blank entry leaves the note, and Tab leads back in
  await keys('Enter', 'Enter', 'Tab', 'ControlOrMeta+End')

  await addSection('medicat', 'Medication Table')
  await search('Medicine', 'azithro', 'Azithromycin 500 mg Tablet')
  await note.getByText('Azithromycin', { exact: true }).waitFor()
  // The shorthand is expanded: "1" becomes "1 tablet", "od" becomes "Once a day (OD)" and "3d"
  // becomes "3 days".
  await fillCells('1', 'od', '3d', 'After food')
  // The table has scrolled to its last column, and the medicine is still in view
  const leftOf = async (part: Locator) => (await part.boundingBox())!.x
  await note.locator('.scribe-table-scroller.is-scrolled').waitFor()
  expect(await leftOf(note.getByLabel('Medicine', { exact: true }))).toBeGreaterThan(await leftOf(note))
  await tabTo(note.getByTitle('Add row'))
  await keys('Enter')
  await search('Medicine', 'ambrox', 'Ambroxol 30 mg/5 ml Syrup')
  await note.getByText('Ambroxol', { exact: true }).waitFor()
  // A dose with its own unit stays as typed, while "101" turns into "1-0-1" and "1w" into "1
  // week".
  await fillCells('1-5 ml', '101', '1w')
  await tabTo(note)

  await addSection('invest', 'Lab Investigation Table')
  await search('Investigation', 'cxr', 'Chest X-ray')
  await fillCells('Today')
  await tabTo(note)

  // Full of signs that have a meaning in HTML or could be reformatted while typing. The text must
  // come through unchanged.
  const instructions = '> 3 days + ve, or pain (r) <-2 1/2 hrs: Bring the X-ray'
  await addSection('follow', 'Follow-up')
  // Read with the day first: 5 March 2031, posted as "2031-03-05".
  await type('5/3/31')
  await keys('Tab')
  await type(instructions)

  // Collected before publishing, while the fields are still there. Text areas give their value,
  // other elements their text.
  const shown = await note
    .locator('textarea, .line-item-name, .line-item-attr-value, .follow-up-field-value')
    .evaluateAll((fields) =>
      fields.map((field) => ('value' in field ? String(field.value) : field.textContent)),
    )
  const outputs = await publishNote(app, 'Bring the X-ray')
  // The outputs may break lines and space words differently, so whitespace is left out of the
  // comparison.
  const withoutSpace = (text: string) => text.replace(/\s/g, '')
  for (const [output, text] of Object.entries(outputs))
    expect(
      shown.filter((value) => !withoutSpace(text).includes(withoutSpace(value))),
      `Not ${output} as shown`,
    ).toEqual([])
  // Extra properties are allowed inside the objects, but the arrays must match in length and
  // order, so a stray section or blank row fails.
  expect((JSON.parse(outputs.posted) as { sections: unknown }).sections).toMatchObject([
    {
      kind: 'VITAL_TABLE',
      payload: { rows: [{ vital_name: 'Body temperature', value: '101.2', unit: 'F' }] },
    },
    {
      kind: 'DIAGNOSIS',
      payload: { rows: [{ diagnosis: 'Acute bronchitis', icd10_code: 'J20.9', severity: 'Mild' }] },
    },
    {
      kind: 'MEDICATION_TABLE',
      payload: {
        rows: [
          {
            medication_id: 'med-azithromycin-500-mg-tablet',
            dosage: '1 tablet',
            frequency: 'Once a day (OD)',
            duration: '3 days',
            notes: 'After food',
          },
          {
            drug_name: 'Ambroxol 30 mg/5 ml Syrup',
            dosage: '1-5 ml',
            frequency: '1-0-1',
            duration: '1 week',
          },
        ],
      },
    },
    {
      kind: 'LAB_INVESTIGATIONS',
      payload: { rows: [{ investigationId: 'lab-chest-x-ray', test_on: 'Today' }] },
    },
    { kind: 'FOLLOW_UP', payload: { date: '2031-03-05', notes: instructions } },
  ])
  // The note is saved more than once while it is written, so the last request is the one to hold
  // the final text.
  const saved = services.log.findLast(({ path }) => path.includes('/documents?tiptap_json=true'))
  expect(saved?.body).toContain('Bring the X-ray')
})
