// npm run screenshots: takes the README's pictures from the built program on the stand-in services.
import { rmSync } from 'node:fs'
import { prepare } from './prepare.mjs'

// Must come first: it installs the packages and registers tsx, without which the TypeScript
// modules below can't be loaded. They are imported dynamically because static imports would be
// resolved before this line ran.
await prepare({ forTests: true })
await (await import('./build.mjs')).build()
const { applicationPage } = await import('../e2e/harness/consultation.ts')
const { startProgram } = await import('../e2e/harness/program.ts')
const { signedInFolder } = await import('../e2e/harness/signed-in.ts')
const { workspaceOf } = await import('../e2e/harness/workspace.ts')

const userData = signedInFolder()
const program = await startProgram({ userData, hasMouse: true })
try {
  const page = await applicationPage(program)
  const { tab, note } = workspaceOf(page)
  await page.setViewportSize({ width: 1360, height: 820 })
  await tab('Clinical Notes').click()
  await page.getByRole('tab', { name: 'Queue' }).click()
  await page.getByText('Meera Sample').waitFor()
  // The margin makes scrollIntoView stop with the heading 64 pixels below the top edge.
  await note.getByRole('heading', { name: 'Vitals' }).evaluate((heading) => {
    heading.style.scrollMarginTop = '64px'
    heading.scrollIntoView()
  })
  // Moves the pointer into the corner, so that no hover effect gets into the picture.
  await page.mouse.move(0, 0)
  await page.screenshot({ path: 'docs/workspace.png', animations: 'disabled' })
} finally {
  // The program is stopped before its data folder is deleted.
  await program.stop()
  rmSync(userData, { recursive: true, force: true })
}
