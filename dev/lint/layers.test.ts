/*
 * Checks the layer rule and other lint settings by running the linter as a child process on a
 * throwaway project. Each case is one small file. All of them are written first and linted in a
 * single run, whose output is split into lines that the tests share. Each test then picks the
 * lines that start with its own file's path and compares them with the expected complaint.
 */
import { spawnSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'

const features = 'web/src/features'
/**
 * The complaint is a fragment of the expected message; null means that the file must pass without
 * any finding.
 */
const cases: [name: string, file: string, code: string, complaint: string | null][] = [
  ['a higher layer', `${features}/recording/a.ts`, "export * from '@/features/note'", 'may not import'],
  ['the same layer', `${features}/shell/b.ts`, "export const b = import('../session')", 'may not import'],
  [
    'a file behind an index',
    `${features}/session/c.ts`,
    "import '@/features/note/save-queue'",
    'through its index.ts',
  ],
  ['a value from the host', 'web/src/core/d.ts', "export { d } from '@bridge/contract.ts'", 'only types'],
  ['an unlisted module', `${features}/unlisted/e.ts`, "import '@/core/ui'", 'in no module'],
  ['a cycle', 'common/f.ts', "import { g } from './g.ts'\nexport const f = () => g", 'cycle'],
  [
    'the other half of the cycle',
    'common/g.ts',
    "import { f } from './f.ts'\nexport const g = () => f",
    'cycle',
  ],
  ['an image without a text', 'web/src/core/h.tsx', 'export const H = () => <img src="h.png" />', 'alt'],
  ['a listed sub-entry below', `${features}/session/i.ts`, "import '@/features/recording/engine'", null],
  ['a type from the host', 'web/src/core/j.ts', "export type { J } from '@bridge/contract.ts'", null],
]

const project = mkdtempSync(join(tmpdir(), 'nalvoscribe-lint-'))
let findings: string[]

// Runs the real linter, with the real configuration, on a temporary project
beforeAll(() => {
  // Keeps the same relative path, because the rule derives the project root from its own location.
  cpSync('dev/lint/layers.mjs', join(project, 'dev/lint/layers.mjs'))
  writeFileSync(
    join(project, '.oxlintrc.json'),
    readFileSync('.oxlintrc.json', 'utf8').replace('"typeAware": true', ''),
  )
  // Every file must exist before the linter starts: the cycle appears only when both f.ts and g.ts
  // are there.
  for (const [, file, code] of cases) {
    mkdirSync(dirname(join(project, file)), { recursive: true })
    writeFileSync(join(project, file), code)
  }
  // Made absolute, since the child process runs in the temporary project and not here.
  const linter = resolve('node_modules/oxlint/bin/oxlint')
  const { stdout } = spawnSync(process.execPath, [linter, '--format=unix'], {
    cwd: project,
    encoding: 'utf8',
  })
  // Windows paths get forward slashes, so that they match the paths in the cases.
  findings = stdout.replaceAll('\\', '/').split('\n')
}, 60_000)
afterAll(() => rmSync(project, { recursive: true, force: true }))

it.each(cases)('lints %s', (_name, file, _code, complaint) => {
  // Comparing whole arrays also fails on a second, unexpected finding in the same file.
  expect(findings.filter((line) => line.startsWith(file))).toEqual(
    complaint ? [expect.stringContaining(complaint)] : [],
  )
})
