/*
 * Adds one section of each kind to a blank note and fills it from the keyboard, with Tab from
 * field to field. SECTIONS gives both the order of the sections and the text of their fields, so
 * at the end its flattened values must equal what the note shows, what the last save contained and
 * what a reload brings back. After each value an undo and a redo check that nothing but this field
 * changes.
 */
import { expect, it } from 'vitest'
import { openApp } from './harness/app.ts'
import { workspaceOf } from './harness/workspace.ts'

/** By menu entry: what the doctor types into the fields of a new section, in order. No text starts with another. */
const SECTIONS = {
  Vitals: ['138', 'Left arm, sitting'],
  'Medical History': ['Hypertension', 'Since', '2019'],
  'Past Procedures': ['Appendectomy', '2008', 'Uneventful'],
  Diagnosis: ['Dengue fever', 'Severity', 'Moderate'],
  'Medication Table': ['Dolo 650', '1 tablet', '1-0-1', '3 days', 'After food'],
  'Lab Result Table': ['Platelets', '92', 'thousand/µL', '150-410', 'Low'],
  'Lab Investigation Table': ['NS1 antigen', 'Today', 'In 4 days', 'No fasting'],
  'Examination Findings': ['Petechiae', 'Present', 'Both shins'],
  'Follow-up': ['With the report', 'Bring the old one'],
  // Typed over "Yes"
  'IP Admission': ['Yes, if he bleeds', 'Platelet transfusion', 'Ward 4'],
  Referral: ['Dr Asha Sample', 'Haematology', '98765 43210', 'City Hospital', 'Bleeding gums'],
  'Table section': ['Day', 'Morning', 'Evening', 'Monday', '101 °F', '99.4 °F'],
}

/** Without the blank place for one more procedure. */
const FIELDS = `textarea, input, .line-item-name, .line-item-attr-key, .line-item-attr-value, .follow-up-date,
  .follow-up-field-value, .ip-admission-field-value, .ip-procedure:not(.ip-procedure-empty) .ip-procedure-text`

it('keeps what is typed into each field of each kind of section, and undoes one field at a time', async () => {
  const { page, services } = await openApp()
  const { press, tab, note, footer, pickFromAddMenu } = workspaceOf(page)
  const errors: string[] = []
  page.on('pageerror', (error) => errors.push(String(error)))
  page.on('console', (message) => {
    // The browser's own message about a request
    const isRequest = message.text().startsWith('Failed to load resource')
    if (message.type() === 'error' && !isRequest) errors.push(message.text())
  })
  // Inputs keep their text in value, the other fields in their content. The result follows the
  // order in the page, which lets it be compared with SECTIONS as a whole.
  const texts = () =>
    note
      .locator(FIELDS)
      .evaluateAll((fields) =>
        fields.map((field) => ('value' in field ? String(field.value) : field.textContent)),
      )

  await tab('Clinical Notes').waitFor()
  await pickFromAddMenu('Add blank note')
  await tab('Note 1').and(page.locator('[aria-selected=true]')).waitFor()
  await press('Add section')
  const offered = await page.getByRole('option').allInnerTexts()
  // A kind of section that is new in the menu fails here until SECTIONS has values for it. "Table
  // section" is added by hand because it comes from the "Insert" menu.
  expect([...offered.map((text) => text.split('\n')[0]), 'Table section']).toEqual(Object.keys(SECTIONS))
  await page.keyboard.press('Escape')

  const sections = note.locator('.scribe-section')
  for (const [index, [title, values]] of Object.entries(SECTIONS).entries()) {
    await press(title === 'Table section' ? 'Insert' : 'Add section')
    await page
      .locator('[role=option], [role=menuitem]')
      .filter({ hasText: new RegExp(`^${title}`) })
      .click()
    // A new section has to come last: the third one added is found at index 2.
    await sections.nth(index).waitFor()
    if (title === 'Vitals') {
      await press('Select vital')
      await page.getByRole('option').first().click()
    }
    // The first field is focused once more in the next frame
    await page.evaluate(() => new Promise(requestAnimationFrame))

    for (const value of values) {
      // The first field already has the focus, so Tab is pressed before the later values only.
      if (value !== values[0]) await page.keyboard.press('Tab')
      await page.keyboard.type(value)
      await expect.poll(texts).toContain(value)
      const typed = await texts()
      // Slow typing may be undone in parts
      const others = (all: string[]) => all.filter((text) => !value.startsWith(text))
      // An undo of "Left arm, sitting" may leave "Left arm". The filter above drops such
      // beginnings, and empty fields too, so the comparison covers just the other fields.
      await page.keyboard.press('ControlOrMeta+z')
      await expect.poll(texts).not.toContain(value)
      expect(others(await texts()), `After undoing "${value}"`).toEqual(others(typed))
      // The undo may take back the text, but not the section that was added before it.
      expect(await sections.count()).toBe(index + 1)
      await page.keyboard.press('ControlOrMeta+Shift+z')
      await expect.poll(texts).toEqual(typed)
    }
  }

  const all = Object.values(SECTIONS).flat()
  expect(await texts()).toEqual(all)
  await footer.getByText('Saved').waitFor()
  const save = services.log.findLast(({ path }) => path.includes('/documents?tiptap_json=true'))
  // Looks for each value in quotes, as a complete JSON string. Without a logged save all values
  // would be listed as missing.
  expect(all.filter((value) => !save?.body.includes(`"${value}"`))).toEqual([])
  await page.reload()
  await tab('Note 1').click()
  await expect.poll(texts).toEqual(all)
  expect(errors).toEqual([])
})
