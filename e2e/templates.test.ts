/*
 * Exercises the template library, from writing and generating templates to using one for a note,
 * and the print settings editor in its second window. The first test makes a library read fail to
 * see that nothing is overwritten, then checks pasted markup, the order of the library and a
 * converted note. The second follows a letterhead image through upload, crop and an unrelated
 * save, comparing the bytes that the services hold.
 */
import { expect, it } from 'vitest'
import { openApp } from './harness/app.ts'
import { until } from './harness/until.ts'
import { workspaceOf } from './harness/workspace.ts'

it('creates templates manually and with AI, loses none to a failed read, and writes a note from one', async () => {
  const { page, services } = await openApp()
  const { press, tab, note, pickFromAddMenu } = workspaceOf(page)
  const cards = page.getByRole('main').getByRole('listitem').getByRole('heading', { level: 2 })
  await tab('Clinical Notes').waitFor()
  const sessionUrl = page.url()

  // A fresh page whose library can't be read.
  services.fail({ path: 'my_templates=true', status: 200, body: {} })
  await page.goto(new URL('/template/create', sessionUrl).href)
  await page.getByLabel('Template Name').fill('Advice only')
  // The editor isn't a plain form field, so text is typed with the keyboard. The double click
  // selects the word, and typing replaces it: `## Plan` becomes `## Advice`.
  await page.locator('.CodeMirror').click()
  await page.keyboard.type('## Plan')
  await page.locator('.CodeMirror').getByText('Plan').dblclick()
  await page.keyboard.type('Advice')
  await press('Save Template')
  await page.getByText('could not be added to your library').waitFor()
  // Saving the configuration without knowing the library would replace it with one that holds only
  // the new template, so no write may have been made.
  expect(services.log.filter(({ method, path }) => method === 'PUT' && path.includes('/config/'))).toEqual([])
  services.clearFaults()
  // The template itself was saved although the library was not changed, so its switch can add it
  // now.
  await page.getByRole('listitem', { name: 'Advice only' }).getByRole('switch').click()
  await page.getByText('Template added to My Library').waitFor()

  await press('AI Generate Template')
  // The text mixes an image with a script handler, a link and a word in angle brackets, to see how
  // the preview treats each.
  await page
    .getByLabel('Paste Text Content')
    .fill('Knee review\n<img src="/x" onerror="document.title=1"> [More](/x)\nDear <doctor>')
  await press('Process Template')
  await press('Undo')
  await press('Preview')
  await page.getByRole('heading', { name: 'Examination' }).waitFor()
  await page.locator('.template-markdown').getByText('Dear <doctor>').waitFor()
  // Image and link must not become elements. The wait for the doctor line shows that the preview
  // has been rendered, without which a count of 0 would prove nothing.
  expect(await page.locator('.template-markdown :is(img, a)').count()).toBe(0)
  await press('Save Template')
  await page.waitForURL(/tab=my-library/)
  await page.reload()
  // After the reload the list comes from stored data: the three earlier templates, then the two
  // new ones in the order they were added.
  await expect
    .poll(() => cards.allInnerTexts())
    .toEqual(['Clinical Notes', 'SOAP Note', 'Patient Summary', 'Advice only', 'Knee review'])

  await page.goto(sessionUrl)
  await pickFromAddMenu('Convert to another template', 'Advice only')
  // `and` requires one element to be both the tab with this name and the selected one.
  await tab('Advice only').and(page.locator('[aria-selected=true]')).waitFor()
  await note.getByText('Gargle with warm salt water').waitFor()
  expect(await note.innerText()).not.toContain('Chief Complaints')
})

it('saves a cropped letterhead in a window of its own, and keeps it through a later save', async () => {
  const { page, program, services } = await openApp()
  const { press } = workspaceOf(page)
  await press('Dr. Asha Sample')
  await press('User Defaults')
  await press('Customise Print Settings')
  // A double click asks for the window twice. The count of editor pages below must still be one.
  await page.getByRole('button', { name: 'Configure' }).dblclick()
  const isEditor = (url: string) => url.includes('/settings/print')
  const editor = await program.page(isEditor)
  const inEditor = workspaceOf(editor)
  // Fetches the image straight from the services, so the comparisons don't depend on what a page
  // shows or has cached.
  const stored = async () =>
    (await fetch(`${services.url}/content/letterhead/900000000000001/header`)).arrayBuffer()

  // The browser draws the picture, so no image file is needed. The part of the data URL after the
  // comma is its Base64 content.
  const photo = await page.evaluate(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 5000, height: 1500 })
    canvas.getContext('2d')!.fillRect(0, 0, 2500, 900)
    return canvas.toDataURL('image/jpeg').split(',')[1]!
  })
  const buffer = Buffer.from(photo, 'base64')
  await editor
    .getByLabel('Header Image file')
    .setInputFiles({ name: 'head.jpg', mimeType: 'image/jpeg', buffer })
  await inEditor.press('Save Changes')
  // The editor saved it, so its appearance here shows that the first window learns of the change.
  await page.getByAltText('Letterhead header').waitFor()
  expect(
    editor
      .context()
      .pages()
      .filter((open) => isEditor(open.url())),
  ).toHaveLength(1)

  // Now it comes from another origin, and must still be readable for the crop.
  await editor.reload()
  await inEditor.press('Crop')
  await editor.locator('.ReactCrop__crop-selection').waitFor()
  await editor.getByRole('checkbox').click()
  await inEditor.press('Apply crop')
  await editor.getByText('3.4 cm').waitFor()
  await inEditor.press('Save Changes')
  await editor.getByText('Print settings saved').waitFor()
  const cropped = await stored()
  // A photo stays a JPEG, and is no wider than the page needs
  expect(Buffer.from(cropped).toString('hex', 0, 3)).toBe('ffd8ff')

  await editor.reload()
  const header = editor.getByAltText('Letterhead header').first()
  // `naturalWidth` is the width of the image file, whatever its size on the page: the 5000 pixels
  // drawn above have come down to 2480.
  await expect.poll(() => header.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(2480)
  await editor.getByLabel('Header Height').fill('4')
  await inEditor.press('Save Changes')
  await editor.getByText('Print settings saved').waitFor()
  // Only the height was changed, so the stored image must be the same byte for byte. Encoding the
  // JPEG again would alter it.
  expect(Buffer.from(await stored()).equals(Buffer.from(cropped))).toBe(true)
  // The click closes its own window, which can make the call reject. The wait below decides
  // whether it worked.
  await inEditor.press('Cancel').catch(() => {})
  await until('the window to close', () => editor.isClosed())
})
