/*
 * Takes the open note through copying, review and publishing on the page, then gathers its text
 * from the clipboard, the preview, the stored PDF and the posted request, so that a test can
 * compare them.
 */
import type { openApp } from './app.ts'
import { textOfPdf } from './pdf.ts'
import { workspaceOf } from './workspace.ts'

/** Copies, reviews and publishes the open note, whose preview shows `text`. Returns what each of them held. */
export async function publishNote(
  { program, page, services }: Awaited<ReturnType<typeof openApp>>,
  text: string,
) {
  const { press, footer } = workspaceOf(page)
  await press('Copy all')
  await page.getByRole('button', { name: 'Copied' }).waitFor()
  await press('Review & publish')
  const preview = page.frameLocator('[title="Document preview"]')
  await preview.getByText(text).waitFor()
  const reviewed = await preview.locator('body').innerText()
  await press('Publish')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await footer.getByText('Published').waitFor()
  // The last match is the publication just made. Its path ends in the id and "publish", so at(-2)
  // picks the id.
  const { path, body } = services.log.findLast(
    (request) => request.method === 'POST' && request.path.endsWith('/publish'),
  )!
  return {
    copied: (await program.call('desk')).clipboard.text,
    reviewed,
    printed: await textOfPdf(`${services.url}/vault-storage/${path.split('/').at(-2)}`),
    posted: body,
  }
}
