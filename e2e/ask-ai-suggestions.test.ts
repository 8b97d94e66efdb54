import { expect, it } from 'vitest'
import type { ToolResult } from '@services/agent/turn.ts'
import { openAppWithAssistant } from './harness/ask-ai.ts'
import { textOfPdf } from './harness/pdf.ts'
import { workspaceOf } from './harness/workspace.ts'

it('shows suggestions in text and table, and saves only what the doctor accepts and does not undo', async () => {
  const { page, agent, askAi, services } = await openAppWithAssistant()
  const { note } = workspaceOf(page)
  const card = note.getByRole('group', { name: 'In History' })
  const row = note.locator('[data-ask-ai-suggestion]', { hasText: 'Suggested medicines' })
  const savedMarkdown = () =>
    atob(
      services.log.findLast(({ method, path }) => method === 'PUT' && path.includes('/documents-storage/'))
        ?.body ?? '',
    )
  const expectSaved = () => expect.poll(savedMarkdown, { timeout: 30_000 })

  // The window's smallest size
  await page.setViewportSize({ width: 1024, height: 660 })
  await askAi.open()
  await askAi.button('Suggest changes').click()
  await card.getByText('No wheeze, breathlessness').waitFor()
  await row.getByText('Cetirizine').waitFor()
  await askAi.panel.getByText('Accept or dismiss them in the note.').waitFor()
  expect(savedMarkdown()).toBe('')

  await card.getByRole('button', { name: 'Accept' }).click()
  await expectSaved().toContain('No wheeze, breathlessness')
  await row.getByRole('button', { name: 'Add' }).and(page.locator(':focus')).waitFor()
  await row.getByRole('button', { name: 'Dismiss' }).click()
  await row.waitFor({ state: 'detached' })

  await page.getByRole('button', { name: 'Undo' }).click()
  await askAi.composer.click()
  await expectSaved().toContain('No breathlessness')
  expect(savedMarkdown()).not.toContain('Cetirizine')

  await askAi.ask('Suggest them again')
  await row.getByRole('button', { name: 'Add' }).click()
  await expectSaved().toContain('Cetirizine')
  await askAi.panel.getByText('Accept or dismiss them in the note.').nth(1).waitFor()

  // Suggested text is not printed, but a section with a pending removal still is
  agent.replyWith(async (turn) => {
    const { document_id, version } = (await turn.callTool('read_note')).structuredContent
    await turn.callTool('remove_section', { document_id, base_version: version, section_key: 'advice' })
  })
  await askAi.ask('Drop the advice')
  await note.getByRole('group', { name: 'Remove section "Advice"' }).waitFor()
  await note.getByRole('heading', { name: 'Advice' }).waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: /publish/i }).click()
  const preview = page.frameLocator('[title="Document preview"]')
  await preview.getByText('Gargle with warm salt water').waitFor()
  expect(await preview.locator('body').textContent()).not.toMatch(/wheeze|Suggest/i)

  await page.reload()
  await note.getByText('No breathlessness').waitFor()
  expect(await note.getByLabel('Medicine', { exact: true }).last().inputValue()).toContain('Cetirizine')
})

it("makes a PDF of the assistant's HTML that loads nothing from outside", async () => {
  const { page, agent, askAi, services } = await openAppWithAssistant()
  const leak = `${services.url}/leak`
  const html = `<link rel="stylesheet" href="${leak}"><meta http-equiv="refresh" content="0; ${leak}">
    <style>@import "${leak}"; h1 { background: u@import;rl(${leak}) }</style>
    <h1>Care plan</h1><img src="${leak}" srcset="${leak}"><iframe src="${leak}"></iframe>
    <form>Hidden form</form><svg><image href="${leak}"/><text>Hidden drawing</text></svg>
    <table background="${leak}"><tr><td style="background: url(${leak}"><a href="${leak}">Rest</a></td></tr></table>`
  const results: ToolResult[] = []
  agent.replyWith(async (turn) => {
    results.push(
      await turn.callTool('generate_pdf', { html: '<script>alert(1)</script><svg><text>x</text></svg>' }),
    )
    results.push(await turn.callTool('generate_pdf', { html, file_name: 'care plan' }))
    const { link } = results[1]!.structuredContent
    await turn.callTool('show_media_card', { title: 'Care plan', action: 'download', link })
    turn.say('Here it is.')
  })
  await askAi.open()
  await askAi.ask('Make a care plan')
  await askAi.button('Preview').click()
  const url = await page.getByRole('dialog').locator('iframe').getAttribute('src')
  const bytes = await page.evaluate(
    async (blob) => [...new Uint8Array(await (await fetch(blob)).arrayBuffer())],
    url!,
  )

  expect(results.map(({ structuredContent }) => structuredContent)).toMatchObject([
    { code: 'invalid_html' },
    { file_name: 'care-plan.pdf', letterhead_added: false },
  ])
  const text = await textOfPdf(Uint8Array.from(bytes))
  for (const words of ['Care plan', 'Rest', 'AI-generated from the note.']) expect(text).toContain(words)
  expect(text).not.toContain('Hidden')
  expect(Buffer.from(bytes).includes('/leak')).toBe(false)
  expect(services.log.filter(({ path }) => path.includes('/leak'))).toEqual([])
})
