import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** An application folder that holds these pages in place of the web application. The caller removes it. */
export function appFolderWith(pages: Record<string, string>): string {
  const appFolder = mkdtempSync(join(tmpdir(), 'nalvoscribe-test-page-'))
  const served = join(appFolder, 'external/nalvoscribe-web/out')
  mkdirSync(served, { recursive: true })
  for (const [name, content] of Object.entries(pages)) writeFileSync(join(served, name), content)
  return appFolder
}
