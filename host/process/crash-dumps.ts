import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { app } from 'electron'

/** Electron writes the memory of a crashed window to the disk, and with it what a patient may have said. */
export async function deleteCrashDumps(): Promise<void> {
  const folder = app.getPath('crashDumps')
  const names = await readdir(folder, { recursive: true }).catch(() => [])
  const dumps = names.filter((name) => name.endsWith('.dmp'))
  await Promise.all(dumps.map((name) => rm(join(folder, name), { force: true }).catch(() => {})))
}
