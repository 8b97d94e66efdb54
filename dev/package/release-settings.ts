// Reads the one settings file of a release. Its keys and defaults come from host/settings.ts and
// web/src/core/settings.ts, so a setting added there needs no change here.
import { existsSync, readFileSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { runInNewContext } from 'node:vm'
import { buildSync } from 'esbuild'
import { errorText } from '../../common/error-text.ts'
import { isRecord } from '../../common/is-record.ts'
import { defaultSettings, type ServiceSettings } from '../../host/settings.ts'

/** An error that the person packaging can fix. It is shown without a stack trace. */
export class PackagingError extends Error {}

const packagingDefaults = { publisherName: '', macHelper: '', windowsHelper: '', macPushProfile: '' }

export interface ReleaseSettings {
  host: ServiceSettings
  /** Every setting of the web application, as the environment variables that its build reads. */
  webVariables: Record<string, string>
  /** The paths are absolute, or empty. */
  packaging: typeof packagingDefaults
  /** The settings that still hold a placeholder, as "host.issuer: https://…". */
  placeholders: string[]
}

/** Settings that both programs need. They are set once, at the top of the file. */
const sharedKeys = new Map([
  ['host.makerDomain', 'makerDomain'],
  ['web.makerDomain', 'makerDomain'],
  ['host.apiHost', 'apiHost'],
  ['web.hosts.PROD.api', 'apiHost'],
])
const unusedInRelease = /^web\.hosts\.(DEV\.|PROD\.voice$)/

export function readReleaseSettings(file: string): ReleaseSettings {
  const given = new Map(flatten(readJsonObject(file)))
  const defaults = { host: defaultSettings, web: webDefaults(), packaging: packagingDefaults }
  const used = new Map<string, unknown>()
  const problems: string[] = []

  const settings = mapLeaves(defaults, (path, fallback) => {
    const key = sharedKeys.get(path) ?? path
    const value = given.has(key) ? given.get(key) : fallback
    const problem = given.has(key) && !used.has(key) && findProblem(key, value, fallback)
    if (problem) problems.push(`${key} ${problem}`)
    used.set(key, value)
    return value
  })
  for (const key of given.keys()) {
    const shared = sharedKeys.get(key)
    if (shared) problems.push(`${key} is set for both programs: use ${shared} at the top of the file`)
    else if (!used.has(key)) problems.push(`${key} is not a setting`)
  }
  if (problems.length) throw new PackagingError([`Please correct ${file}:`, ...problems].join('\n  '))

  const { publisherName, macHelper, windowsHelper, macPushProfile } = settings.packaging
  const besideFile = (path: string) => path && resolve(dirname(file), path)
  return {
    host: settings.host,
    webVariables: Object.fromEntries(
      flatten(settings.web).map(([path, value]) => [variableName(path), String(value)]),
    ),
    packaging: {
      publisherName,
      macHelper: besideFile(macHelper),
      windowsHelper: besideFile(windowsHelper),
      macPushProfile: besideFile(macPushProfile),
    },
    placeholders: [...used]
      .filter(([key, value]) => /\.invalid\b|^invalid\./.test(String(value)) && !unusedInRelease.test(key))
      .map(([key, value]) => `${key}: ${String(value)}`),
  }
}

function findProblem(key: string, value: unknown, fallback: unknown): string | null {
  if (typeof fallback !== 'string') return 'can only be changed in the source'
  if (typeof value !== 'string') return 'must be a string'
  if (key === 'makerDomain' && !/^([a-z\d-]+\.)+[a-z\d-]+$/.test(value))
    return 'must be a lower-case domain name, such as "example.com"'
  const isUrl = fallback.startsWith('https://') || value.includes('://')
  if (!isUrl) return null
  if (!value.startsWith('https://') || !URL.canParse(value)) return 'must be an https:// address'
  const isBaseUrl = fallback !== '' && !fallback.endsWith('/')
  return isBaseUrl && value.endsWith('/') ? 'must not end in "/"' : null
}

function readJsonObject(file: string): Record<string, unknown> {
  if (!existsSync(file))
    throw new PackagingError(
      `${file} doesn't exist. Copy release.example.json there and fill in your services (docs/CONFIGURATION.md).`,
    )
  let value: unknown
  try {
    // Windows editors may begin the file with a byte order mark
    value = JSON.parse(readFileSync(file, 'utf8').trimStart())
  } catch (error) {
    throw new PackagingError(`${file} can't be read as JSON: ${errorText(error)}`)
  }
  if (!isRecord(value)) throw new PackagingError(`${file} must hold one JSON object`)
  return value
}

/** The web application's production settings, without any overrides. */
function webDefaults(): object {
  const { outputFiles } = buildSync({
    entryPoints: [resolve(import.meta.dirname, '../../web/src/core/settings.ts')],
    bundle: true,
    write: false,
    globalName: 'exported',
    define: { 'import.meta.env': JSON.stringify({ MODE: 'production' }) },
  })
  return runInNewContext(`${outputFiles[0]!.text}; exported.settings`) as object
}

/** Matches `withOverrides` in the web application: "hosts.PROD.api" is VITE_HOSTS_PROD_API. */
const variableName = (path: string) =>
  `VITE_${path
    .replace(/([a-z])([A-Z])/g, '$1_$2')
    .replaceAll('.', '_')
    .toUpperCase()}`

function flatten(tree: object, prefix = ''): [path: string, value: unknown][] {
  return Object.entries(tree).flatMap(([key, value]: [string, unknown]) =>
    isRecord(value) ? flatten(value, `${prefix}${key}.`) : [[prefix + key, value] as [string, unknown]],
  )
}

function mapLeaves<T extends object>(
  tree: T,
  change: (path: string, value: unknown) => unknown,
  prefix = '',
): T {
  const entries = Object.entries(tree).map(([key, value]: [string, unknown]) => [
    key,
    isRecord(value) ? mapLeaves(value, change, `${prefix}${key}.`) : change(prefix + key, value),
  ])
  return Object.fromEntries(entries) as T
}
