/*
 * Tests what becomes of the changes and documents that the assistant proposes: suggestions in a
 * note, a letter in a new note, and PDFs made from HTML. Scripts given to `agent.replyWith` play
 * the assistant and call its tools, while the test plays the doctor in the page. The outcome is
 * read from the editor, the uploads in the request log, the tool results or the PDF itself.
 * Scripts run in the test's own process, so they can share variables with it and even type into
 * the page in the middle of a turn.
 */
import { expect, it } from 'vitest'
import type { ToolResult } from '@services/agent/turn.ts'
import { openAppWithAssistant } from './harness/ask-ai.ts'
import { textOfPdf, topInPdf } from './harness/pdf.ts'
import { workspaceOf } from './harness/workspace.ts'

it('shows suggestions in text and table, and saves only what the doctor accepts and does not undo', async () => {
  const { page, agent, askAi, services } = await openAppWithAssistant()
  const { note } = workspaceOf(page)
  const card = note.getByRole('group', { name: 'In History' })
  const row = note.locator('[data-ask-ai-suggestion]', { hasText: 'Suggested medicines' })
  // Decodes the latest upload to document storage. Before the first upload the result is an empty
  // string, which shows that nothing was saved.
  const savedMarkdown = () =>
    atob(
      services.log.findLast(({ method, path }) => method === 'PUT' && path.includes('/documents-storage/'))
        ?.body ?? '',
    )
  // Saving follows an edit with a delay, so the saved text is polled.
  const expectSaved = () => expect.poll(savedMarkdown, { timeout: 30_000 })

  // The window's smallest size
  await page.setViewportSize({ width: 1024, height: 660 })
  await askAi.open()
  await askAi.button('Suggest changes').click()
  await card.getByText('No wheeze, breathlessness').waitFor()
  await row.getByText('Cetirizine').waitFor()
  await askAi.panel.getByText('Accept or dismiss them in the note.').waitFor()
  // Suggestions that merely wait for an answer must not cause a save.
  expect(savedMarkdown()).toBe('')

  // A suggestion is not editable text, so typing after a click on it must leave the note
  // unchanged.
  await card.getByText('No wheeze, breathlessness').click()
  await page.keyboard.type('\nSmokes')
  expect(await note.textContent()).not.toContain('Smokes')
  await card.getByRole('button', { name: 'Accept' }).press('Enter')
  await expectSaved().toContain('No wheeze, breathlessness')
  // After a suggestion is accepted, focus is expected on the next one, so a keyboard user can go
  // on.
  await row.getByRole('button', { name: 'Add' }).and(page.locator(':focus')).waitFor()
  await row.getByRole('button', { name: 'Dismiss' }).click()
  await row.waitFor({ state: 'detached' })

  await page.getByRole('button', { name: 'Undo' }).click()
  await askAi.composer.click()
  // The original wording is back. The accepted text "No wheeze, breathlessness" does not contain
  // "No breathlessness", so the check cannot pass on the older save.
  await expectSaved().toContain('No breathlessness')
  expect(savedMarkdown()).not.toContain('Cetirizine')

  // No script is queued here, so the assistant's standard reply makes both suggestions again. Only
  // the medicine is accepted, and the change to the history stays open.
  await askAi.ask('Suggest them again')
  await row.getByRole('button', { name: 'Add' }).click()
  await expectSaved().toContain('Cetirizine')
  // The same sentence is still in the chat from the first round, so the second occurrence is
  // awaited.
  await askAi.panel.getByText('Accept or dismiss them in the note.').nth(1).waitFor()

  // Suggested text is not printed, but a section with a pending removal still is
  agent.replyWith(async (turn) => {
    // The removal names the version it is based on, so the note is read first.
    const { document_id, version } = (await turn.callTool('read_note')).structuredContent
    await turn.callTool('remove_section', { document_id, base_version: version, section_key: 'advice' })
  })
  await askAi.ask('Drop the advice')
  await note.getByRole('group', { name: 'Remove section "Advice"' }).waitFor()
  // The note hides the section while its removal is pending, but the printed preview further down
  // must still contain it.
  await note.getByRole('heading', { name: 'Advice' }).waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: 'Copy all' }).click()
  // The two are the unanswered change to the history and the pending removal of the advice.
  await page.getByText('Ravi Sample: The copied text leaves out 2 suggestions from Ask AI').waitFor()
  await page.getByRole('button', { name: /publish/i }).click()
  await page.getByText('This document leaves out 2 suggestions from Ask AI').waitFor()
  const preview = page.frameLocator('[title="Document preview"]')
  await preview.getByText('Gargle with warm salt water').waitFor()
  expect(await preview.locator('body').textContent()).not.toMatch(/wheeze|Suggest/i)

  await page.keyboard.press('Escape')
  await note.getByText('Tiredness').click()
  // Starts an entry that is gone after the reload
  await page.keyboard.press('Enter')
  await page.reload()
  await note.getByText('No breathlessness').first().waitFor()
  // Open suggestions survive the reload along with the accepted medicine.
  await note.getByRole('group', { name: 'Remove section "Advice"' }).waitFor()
  expect(await note.getByLabel('Medicine', { exact: true }).last().inputValue()).toContain('Cetirizine')
})

it('settles one suggestion with each gesture, and leaves the caret where the doctor is typing', async () => {
  const { page, agent, askAi } = await openAppWithAssistant()
  const { note } = workspaceOf(page)
  // Queues a script that adds one row for each name to the section of the given kind.
  const suggest = (kind: string, column: string, names: string[]) =>
    agent.replyWith(async (turn) => {
      const { document_id, sections } = (await turn.callTool('read_note')).structuredContent as {
        document_id: string
        sections: { kind: string; version: string }[]
      }
      const index = sections.findIndex((section) => section.kind === kind)
      // The "-" at the end of the path means after the last row. For a section at index 2 the path
      // is /sections/2/payload/rows/-.
      const ops = names.map((name) => ({
        op: 'add',
        path: `/sections/${index}/payload/rows/-`,
        value: { [column]: name },
      }))
      // Placed before the additions, so that they apply to the version just read. Five names make
      // six operations.
      const test = { op: 'test', path: `/sections/${index}/version`, value: sections[index]!.version }
      await turn.callTool('edit_note', { document_id, ops: [test, ...ops] })
    })
  await page.setViewportSize({ width: 1024, height: 660 })
  // On a busy machine a smooth scroll would move the buttons away under the click
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await askAi.open()

  // An entry holds the section's kind, the column to fill, the button's label and then five names.
  // A round settles three of the five, one with each gesture.
  for (const [kind, column, button, ...names] of [
    ['DIAGNOSIS', 'diagnosis', 'Accept', 'Dengue', 'Malaria', 'Typhoid', 'Influenza', 'Measles'],
    ['MEDICATION_TABLE', 'drug_name', 'Add', 'Ambroxol', 'Cetirizine', 'Zinc', 'Ibuprofen', 'Vitamin C'],
  ] as const) {
    suggest(kind, column, names)
    await askAi.ask('What else?')
    // Without `exact`, "Add" would also match longer labels that contain it.
    const accept = note.locator('[data-ask-ai-suggestion]').getByRole('button', { name: button, exact: true })
    await expect.poll(() => accept.count()).toBe(5)

    // The second click of a double click may land on the button that has moved up. It must not
    // settle that one too, so the count goes from 5 to 4.
    await accept.first().dblclick({ delay: 50 })
    await expect.poll(() => accept.count()).toBe(4)

    await accept.first().focus()
    // Pressing a key that is already down sends repeats. The first press accepts one suggestion
    // and focus moves on, and the repeats must not accept the next: 4 becomes 3.
    await page.keyboard.down('Enter')
    await accept.and(page.locator(':focus')).waitFor()
    for (let repeat = 0; repeat < 5; repeat++) await page.keyboard.down('Enter')
    await page.keyboard.up('Enter')
    await expect.poll(() => accept.count()).toBe(3)

    // The caret is put in ordinary text, and a suggestion is accepted with the mouse between two
    // bits of typing. If the click took the caret away, "and" and "rest" would not end up side by
    // side.
    await note.getByText('Gargle with warm salt water').click()
    await page.keyboard.press('End')
    await page.keyboard.type(' and')
    await accept.first().click()
    await page.keyboard.type(` rest ${kind}`)
    await note.getByText(`and rest ${kind}`).waitFor()
    // Two suggestions of this kind are left over, and those of the diagnosis are used after the
    // loop.
    expect(await accept.count()).toBe(2)
  }

  // The caret may still be in the question that asked for the suggestion
  await askAi.composer.click()
  // Dengue, Malaria and Typhoid were settled in the loop, so the first button now belongs to
  // Influenza.
  await note.getByRole('button', { name: 'Accept', exact: true }).first().click()
  await note.getByText('Influenza').waitFor()
  // The undo must reach the note although the caret was in the question box before the click.
  await page.keyboard.press('Control+z')
  await note.getByText('Influenza').waitFor({ state: 'detached' })
})

it('writes a letter in a new note while the doctor types on in another', async () => {
  const { page, agent, askAi } = await openAppWithAssistant()
  const { note, tab } = workspaceOf(page)
  await askAi.open()
  let result: ToolResult | undefined
  agent.replyWith(async (turn) => {
    // Reads the note before the doctor's edit, so the assistant's knowledge of it is out of date
    // when it writes the letter.
    const source = (await turn.callTool('read_note')).structuredContent
    await note.getByText('No breathlessness').click()
    await page.keyboard.type('Smokes')
    const { document_id } = (await turn.callTool('create_blank_note')).structuredContent
    // Reads the new note again on each call, since the edit is tested against its current version.
    const suggest = async (letter: string) => {
      const { version } = (await turn.callTool('read_note', { document_id })).structuredContent
      const ops = [
        { op: 'test', path: '/version', value: version },
        { op: 'append', path: '/sections/-', text: `## Referral\n\n${letter}` },
      ]
      return turn.callTool('edit_note', { document_id, ops })
    }
    // This result is kept because it should carry the warning about the changed source.
    result = await suggest('Dear colleague, please see him')
    // Reading the source again brings the assistant up to date before it writes the second letter.
    await turn.callTool('read_note', { document_id: source['document_id'] })
    await suggest('Dear colleague, please see him. He smokes')
    turn.say('The letter is ready.')
  })
  await askAi.ask('Write a referral letter')
  await askAi.panel.getByText('The letter is ready.').waitFor()
  // The letter may have what the note said before
  expect(result!.structuredContent['warnings']).toEqual([
    expect.stringContaining('The doctor has changed "Clinical Notes"'),
  ])
  // Typing goes on without a click, so it fails if the new note has taken the caret.
  await page.keyboard.type(' daily')
  await note.getByText('Smokes daily').waitFor()

  await tab('Note 1').click()
  // One text, not two: the second letter replaces the first, although both edits append a section.
  await expect
    .poll(() => note.getByText('Dear colleague').allInnerTexts())
    .toEqual(['Dear colleague, please see him. He smokes'])
})

it('accepts a value that is suggested in a narrow column', async () => {
  const { page, agent, askAi } = await openAppWithAssistant()
  const { press, tab, note } = workspaceOf(page)
  await page.setViewportSize({ width: 1280, height: 800 })
  await tab('Clinical Notes').click()
  await note.getByText('Gargle with warm salt water').click()
  await press('Add section')
  await page.getByRole('option', { name: 'Lab Result Table' }).click()
  // Typing starts without a click, so the new table's first cell must have received the caret. Tab
  // then leads to the value.
  await page.keyboard.type('Ferritin')
  await page.keyboard.press('Tab')
  await page.keyboard.type('98')

  await askAi.open()
  agent.replyWith(async (turn) => {
    const { document_id, sections } = (await turn.callTool('read_note')).structuredContent as {
      document_id: string
      sections: { kind: string; version: string }[]
    }
    // The section was added during the test, so its position is looked up by kind.
    const index = sections.findIndex(({ kind }) => kind === 'LAB_RESULTS')
    const ops = [
      { op: 'test', path: `/sections/${index}/version`, value: sections[index]!.version },
      { op: 'replace', path: `/sections/${index}/payload/rows/0/value`, value: '89' },
    ]
    await turn.callTool('edit_note', { document_id, ops })
  })
  await askAi.ask('Ferritin was 89')
  // In this column the suggested value is itself the button that accepts it.
  await note.getByRole('button', { name: '89', exact: true }).click()
  await expect.poll(() => note.getByLabel('Value', { exact: true }).last().inputValue()).toBe('89')
})

it("makes a PDF of the assistant's HTML that loads nothing from outside", async () => {
  const { page, agent, askAi, services } = await openAppWithAssistant()
  const leak = `${services.url}/leak`
  const html = `\`\`\`html
    <link rel="stylesheet" href="${leak}"><meta http-equiv="refresh" content="0; ${leak}">
    <style>@import "${leak}"; @page { margin: 9cm } html, body { height: 100%; overflow: hidden } h1 { background: u@import;rl(${leak}) } form::after { content: attr(data-no) }</style>
    <body style="quotes: '«' '»'"><h1>Care plan</h1><fieldset><legend>Warnings</legend><p>Call if SBP <target for 2 days, <font color="red">never with alcohol</font></p></fieldset><img src="${leak}" srcset="${leak}"><iframe src="${leak}"></iframe>
    <form data-no="7">Claim</form><svg><image href="${leak}"/><text>Hidden drawing</text></svg>
    <p><bdi>پیراسیٹامول 650 mg صبح</bdi></p>
    <table background="${leak}"><tr><td style="background: url(${leak}"><a href="${leak}"><q>Rest</q></a></td></tr></table>
    <div style="overflow: hidden"><table style="min-width: 40cm"><tr><td>Dose</td><td align="right">Last column</td></tr></table></div>
    <details><summary>Dust?</summary>Wash the bedding</details>
    <p style="padding-top: 30cm">Second page <input value="P-12"> <input type="radio" checked> No <input type="radio"> Yes</p>
    \`\`\``
  const results: ToolResult[] = []
  // Makes two PDFs in one turn. The first has just a script and a drawing, which leaves nothing to
  // print, so the tool must refuse it. The second is the care plan.
  agent.replyWith(async (turn) => {
    results.push(
      await turn.callTool('generate_pdf', { html: '<script>alert(1)</script><svg><text>x</text></svg>' }),
    )
    // A letterhead without its header does not count as added
    services.fail({ path: '/print-header.png', status: 404 })
    results.push(await turn.callTool('generate_pdf', { html, file_name: 'care plan', letterhead: true }))
    const { link } = results[1]!.structuredContent
    await turn.callTool('show_media_card', { title: 'Care plan', action: 'download', link })
    turn.say('Here it is.')
  })
  // The preview's address is a blob that belongs to the page, so it is fetched there and handed
  // over as a plain list of numbers. Closing the preview makes room for the next call.
  const bytesOfLastPdf = async () => {
    await askAi.button('Preview').last().click()
    const url = await page.getByRole('dialog').locator('iframe').getAttribute('src')
    const bytes = await page.evaluate(
      async (blob) => [...new Uint8Array(await (await fetch(blob)).arrayBuffer())],
      url!,
    )
    await page.getByRole('button', { name: 'Close preview' }).click()
    return Uint8Array.from(bytes)
  }
  await askAi.open()
  await askAi.ask('Make a care plan')
  const bytes = await bytesOfLastPdf()

  // The space in the requested name becomes a hyphen, and the missing header is reported instead
  // of failing the PDF.
  expect(results.map(({ structuredContent }) => structuredContent)).toMatchObject([
    { code: 'invalid_html' },
    { file_name: 'care-plan.pdf', letterhead_added: false },
  ])
  // The reader gets a copy, because `bytes` is searched again below.
  const text = await textOfPdf(bytes.slice())
  // "Claim 7" joins the form's text with the number that its style takes from an attribute. The
  // boxes in the last line stand for the checked and unchecked radio buttons.
  for (const words of [
    'Care plan',
    'Warnings Call if SBP <target for 2 days, never with alcohol',
    '« Rest »',
    'Last column',
    'Wash the bedding',
    'Claim 7',
    'Second page P-12 ☑ No ☐ Yes',
    // The Urdu line from left to right, as it is drawn
    'mg 650',
    'AI-generated from the note.',
  ])
    expect(text).toContain(words)
  // Neither the drawing's text nor the code fence around the HTML may be printed.
  expect(text).not.toMatch(/Hidden|```/)
  // Looks in the raw file, since a link's address would not appear in the extracted text. The log
  // then shows that nothing was requested either.
  expect(Buffer.from(bytes).includes('/leak')).toBe(false)
  expect(services.log.filter(({ path }) => path.includes('/leak'))).toEqual([])

  // A signature at the foot of a short page
  agent.replyWith(async (turn) => {
    const html =
      '<style>.sign { position: absolute; bottom: 9px }</style><h1>Sick note</h1><p>Rest</p><div class="sign">Signature</div>'
    // Without a letterhead or file name this time, as the position on the page is what matters.
    const { link } = (await turn.callTool('generate_pdf', { html })).structuredContent
    await turn.callTool('show_media_card', { title: 'Sick note', action: 'download', link })
    turn.say('Please sign it.')
  })
  await askAi.ask('Write a sick note')
  await askAi.panel.getByText('Please sign it.').waitFor()
  const note = await bytesOfLastPdf()
  // Positions grow down the page, so the signature must stand more than 200 units below the text.
  // Directly under it, the difference would be far smaller.
  expect(await topInPdf(note.slice(), 'Signature')).toBeGreaterThan((await topInPdf(note, 'Rest')) + 200)
})
