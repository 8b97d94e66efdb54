// npm test: runs every check, the same way on a fresh machine. All steps run even if one fails, so one run shows every
// problem.
import { spawnSync } from 'node:child_process'
import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { prepare } from './prepare.mjs'

const root = fileURLToPath(new URL('..', import.meta.url))
// The end-to-end tests stop the app with signals, and replace system tools with shell scripts
const runsEndToEnd = process.platform !== 'win32'
await prepare({ forTests: runsEndToEnd })

const reports = ['unit', 'e2e'].map((name) => ({ name, file: `out/test/${name}.json` }))
mkdirSync(`${root}/out/test`, { recursive: true })
for (const { file } of reports) rmSync(`${root}/${file}`, { force: true })

const vitest = (file, ...args) => [
  'vitest',
  'run',
  '--reporter=default',
  '--reporter=json',
  `--outputFile.json=${file}`,
  ...args,
]
const steps = [
  { name: 'types of the host', command: ['tsc', '-p', '.'] },
  { name: 'types of the web application', command: ['tsc', '-p', 'web'] },
  { name: 'lint', command: ['oxlint', '--deny-warnings'] },
  { name: 'format', command: ['oxfmt', '--check'] },
  { name: 'size of the first screen', command: ['node', 'dev/first-screen-size.mjs'] },
  { name: 'unit tests', command: vitest(reports[0].file) },
]
if (runsEndToEnd)
  steps.push({
    name: 'end-to-end tests',
    command: vitest(reports[1].file, '--config', 'e2e/vitest.config.ts'),
  })

const failed = steps.filter(({ name, command: [program, ...args] }) => {
  console.log(`\n── ${name}`)
  const start = Date.now()
  const file = program === 'node' ? program : join('node_modules', '.bin', program)
  // Through a shell, since these are .cmd files on Windows
  const { status } = spawnSync([file, ...args].join(' '), { cwd: root, stdio: 'inherit', shell: true })
  console.log(
    `── ${name}: ${status === 0 ? 'passed' : 'FAILED'} in ${((Date.now() - start) / 1000).toFixed(1)} s`,
  )
  return status !== 0
})

const counts = reports.map(({ file }) => readReport(file))
const total = (key) => counts.reduce((sum, report) => sum + (report?.[key] ?? 0), 0)
console.log(
  `\n${failed.length ? `Failed: ${failed.map((step) => step.name).join(', ')}` : 'Everything passed.'}`,
)
if (!runsEndToEnd)
  console.log(
    'Skipped on Windows, since they need a POSIX system: the end-to-end tests, and unit tests that run shell scripts.',
  )
console.log(`Tests: ${total('numPassedTests')} passed, ${total('numFailedTests')} failed`)
process.exit(failed.length || !total('numPassedTests') ? 1 : 0)

function readReport(file) {
  try {
    return JSON.parse(readFileSync(`${root}/${file}`, 'utf8'))
  } catch {
    return null
  }
}
