import { execFileSync } from 'node:child_process'

/** The tests run what ships: the built program. */
export default function buildProgram(): void {
  if (process.platform === 'win32')
    throw new Error('The end-to-end tests need a POSIX system: run them on macOS, on Linux or in WSL.')
  execFileSync(process.execPath, ['dev/build.mjs'], { stdio: 'inherit' })
}
