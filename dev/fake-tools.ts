import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'

const tools = ['codesign', 'dotnet', 'pkill', 'powershell', 'taskkill', 'tasklist'] as const

export interface FakeTools {
  /** A value for PATH, with the fake tools first. */
  path: string
  /** What was run, such as "taskkill /PID 12 /F". */
  calls(): string[]
  remove(): void
}

/**
 * The tools of Windows and macOS that the host runs. Each notes its call and does what its lines of shell say, so that a
 * test can drive every platform's branch and never ends a real process.
 */
export function createFakeTools(scripts: Partial<Record<(typeof tools)[number], string>> = {}): FakeTools {
  // Windows runs no shell scripts, and would find its real taskkill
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
