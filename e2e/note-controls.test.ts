/*
 * Works through the controls of a clinical note and checks after each change that the service has
 * stored it. The texts on screen are compared with the newest document the service received, in
 * both its JSON and its markdown form. Each change is then undone, checked, and redone, so the
 * next one builds on its result and the order of the list matters.
 */
import { expect, it } from 'vitest'
import { openApp } from './harness/app.ts'
import { workspaceOf } from './harness/workspace.ts'

/** What the doctor does one after the other: controls to press, text to type (after "="), and keys (after "!"). */
const CHANGES = [
  ['Delete entry'],
  ['Add category', 'Other allergies', '=Peanuts'],
  ['Remove Drug allergies', 'Delete'],
  ['Pulse', 'Respiratory rate'],
  ['Remove vital'],
  ['Add vital', 'Body weight', '=72'],
  ['Add an entry to Diagnosis', '=Dengue fever'],
  ['Frequency options', 'Every 6 hours'],
  ['Delete column'],
  ['Delete row'],
  ['Add row', '=Neck'],
  ['Add column', '=Side'],
  ['Pick a date', '!ArrowDown', '!Enter'],
  ['Delete section', 'Delete'],
  ['Add section', 'Lab Result Table', '=haemoglobin', 'Haemoglobin'],
  ['Status options', 'Low'],
  ['Unit options', 'g/L'],
]

/**
 * Covers read-only text as well as fields, whose content is in their value.
 */
const TEXTS = `h3, p, textarea, input, .vital-name, .line-item-name, .line-item-attr-value, .follow-up-date,
  .follow-up-field-value`

/** Markdown escapes some characters. */
const squash = (text: string) => text.replace(/[\\*\s]/g, '')

/**
 * The reviver visits each value, so nesting doesn't matter: {"type":"text","text":"Neck"} gives
 * "Neck". Type names are left out, as they could pass for text of the note.
 */
function textOfJson(json: string): string {
  let text = ''
  JSON.parse(json, (key, value) => {
    if (typeof value === 'string' && key !== 'type') text += value
  })
  return text
}

it('stores what each control of a note changes, and undoes it', async () => {
  const { page, services } = await openApp()
  const { tab, note, footer } = workspaceOf(page)
  const texts = async () => {
    const all = await note
      .locator(TEXTS)
      .evaluateAll((elements) =>
        elements.map((element) => ('value' in element ? String(element.value) : element.textContent)),
      )
    return all.filter((text) => text.trim())
  }
  // Takes the newest request of each kind; before the first one, both texts are empty.
  const stored = () => {
    const bodyOf = (part: string) => services.log.findLast(({ path }) => path.includes(part))?.body
    return {
      json: squash(textOfJson(bodyOf('/documents?tiptap_json=true') ?? '{}')),
      markdown: squash(Buffer.from(bodyOf('/documents-storage/') ?? '', 'base64').toString()),
    }
  }
  // Buttons must match exactly, but options and menu items only by their beginning, as more text
  // may follow the name.
  async function act(step: string) {
    if (step.startsWith('=')) return page.keyboard.type(step.slice(1))
    if (step.startsWith('!')) return page.keyboard.press(step.slice(1))
    const option = new RegExp(`^${step}`)
    await page
      .getByRole('button', { name: step, exact: true })
      .or(page.getByRole('option', { name: option }))
      .or(page.getByRole('menuitem', { name: option }))
      .first()
      .click()
    // The first field is focused once more in the next frame
    await page.evaluate(() => new Promise(requestAnimationFrame))
  }

  /** Leaves the note, which saves it. */
  async function expectStored(shown: string[], earlier: string[], name: string) {
    // Text counts as gone only if no shown text contains it: with "Neck pain" still shown, an
    // earlier "Neck" is not expected to vanish.
    await tab('Clinical Notes').focus()
    const gone = earlier.filter((text) => !shown.join('\n').includes(text))
    await expect
      .poll(
        () => {
          const { json, markdown } = stored()
          const missingIn = (form: string) => shown.filter((text) => !form.includes(squash(text)))
          const left = gone.filter((text) => markdown.includes(squash(text)))
          return { json: missingIn(json), markdown: missingIn(markdown), left }
        },
        { message: name },
      )
      .toEqual({ json: [], markdown: [], left: [] })
  }

  await tab('Clinical Notes').click()
  await note.getByText('Gargle with warm salt water').waitFor()
  // There is no mouse here to show them
  const shownButtons = await note
    .locator('.block-remove')
    .evaluateAll((buttons) => buttons.map((button) => button.checkVisibility({ opacityProperty: true })))
  // Also fails if there are no buttons at all, since the set would then be empty.
  expect(new Set(shownButtons)).toEqual(new Set([true]))
  for (const steps of CHANGES) {
    const name = steps.join(', ')
    const before = await texts()
    for (const step of steps) await act(step)
    // A control may act with a delay, so the texts are read only once they differ.
    await expect.poll(texts, { message: name }).not.toEqual(before)
    const after = await texts()
    await expectStored(after, before, name)

    // One change can take several undo steps, up to four. The count is kept, so that a change
    // undone in two steps is also redone in two.
    let undone = 0
    for (; undone < 4 && String(await texts()) !== String(before); undone++)
      await page.keyboard.press('ControlOrMeta+z')
    expect(await texts(), `${name}, undone`).toEqual(before)
    await expectStored(before, after, `${name}, undone`)
    for (; undone; undone--) await page.keyboard.press('ControlOrMeta+Shift+Z')
    expect(await texts(), `${name}, redone`).toEqual(after)
  }
  // The redone change must be saved before the reload, or the note would come back without it.
  await tab('Clinical Notes').focus()
  await footer.getByText('Saved').waitFor()
  const last = await texts()
  await page.reload()
  await tab('Clinical Notes').click()
  await expect.poll(texts).toEqual(last)
})
