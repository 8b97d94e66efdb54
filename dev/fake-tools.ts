import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'

const tools = ['codesign', 'dotnet', 'pkill', 'powershell', 'taskkill', 'tasklist'] as const

export interface FakeTools {
  /** A value for PATH, with the fake tools first. */
  path: string
  /** The commands that were run, such as "taskkill /PID 12 /F". */
  calls(): string[]
  remove(): void
}

/**
 * Fakes of the Windows and macOS tools that the host runs. Each logs its call and runs the given shell script, so that
 * tests can exercise every platform's branch without killing real processes.
 */
export function createFakeTools(scripts: Partial<Record<(typeof tools)[number], string>> = {}): FakeTools {
  // Windows can't run shell scripts, and would find its real taskkill
  if (process.platform === 'win32')
    throw new Error('The fake tools need a POSIX system: skip this test on Windows')
  const folder = mkdtempSync(join(tmpdir(), 'nalvoscribe-tools-'))
  const log = join(folder, 'calls')
  writeFileSync(log, '')
  for (const tool of tools) {
    const script = `#!/bin/sh\necho "${tool} $*" >> '${log}'\n${scripts[tool] ?? ''}\n`
    writeFileSync(join(folder, tool), script)
    chmodSync(join(folder, tool), 0o755)
  }
  return {
    path: folder + delimiter + process.env['PATH'],
    calls: () => readFileSync(log, 'utf8').split('\n').filter(Boolean),
    remove: () => rmSync(folder, { recursive: true, force: true }),
  }
}
