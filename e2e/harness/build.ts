import { execFileSync } from 'node:child_process'

/** The tests run what ships: the built program. */
export default function buildProgram(): void {
  execFileSync(process.execPath, ['dev/build.mjs'], { stdio: 'inherit' })
}
