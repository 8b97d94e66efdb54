// Rebuilds whatever is stale: the host, its bridge script, the login page and the web application. With --release
// FOLDER it builds all of them there in production mode, for dev/package.
import { cpSync, existsSync, readdirSync, statSync, utimesSync, writeFileSync, mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'

const root = fileURLToPath(new URL('..', import.meta.url))
const at = (path) => join(root, path)

/** One entry per bundle. A bundle is stale if any of its sources is newer than its stamp file. */
const bundles = [
  { name: 'host', sources: ['host', 'common'], build: buildHost },
  { name: 'login page', sources: ['renderer', 'common', 'host/bridge'], build: buildOwnPages },
  {
    name: 'web application',
    sources: ['web', 'common', 'host/bridge'],
    skip: ['node_modules'],
    build: buildWeb,
  },
]

// Otherwise a test run's NODE_ENV would put React's slow development build into the app
process.env.NODE_ENV = 'production'

export async function build({ force = false } = {}) {
  for (const bundle of bundles) {
    const stamp = at(`out/.built/${bundle.name.replaceAll(' ', '-')}`)
    const newest = Math.max(
      ...[...bundle.sources, 'package-lock.json', 'dev/build.mjs'].map((s) => newestTime(at(s))),
    )
    if (!force && existsSync(stamp) && statSync(stamp).mtimeMs > newest) continue
    const start = Date.now()
    await bundle.build()
    mkdirSync(dirname(stamp), { recursive: true })
    writeFileSync(stamp, '')
    utimesSync(stamp, new Date(), new Date(start))
    console.log(`Built the ${bundle.name} in ${((Date.now() - start) / 1000).toFixed(1)} s`)
  }
}

/** The settings come from environment variables: RELEASE_SETTINGS for the host, VITE_… for the web application. */
async function buildRelease(folder) {
  const settings = process.env.RELEASE_SETTINGS
  if (!folder || !settings) throw new Error('A release is built by "npm run package"')
  await buildHost(folder, {
    define: { RELEASE_SETTINGS: JSON.stringify(settings) },
    minifySyntax: true,
    sourcemap: false,
  })
  await buildOwnPages(folder)
  await buildWeb(folder, 'production')
  cpSync(at('build/icons'), join(folder, 'build/icons'), { recursive: true })
}

function newestTime(path) {
  if (!existsSync(path)) return 0
  const { mtimeMs } = statSync(path)
  if (!statSync(path).isDirectory()) return mtimeMs
  const inside = readdirSync(path).filter((name) => name !== 'node_modules' && !/\.test\.tsx?$/.test(name))
  return Math.max(mtimeMs, ...inside.map((name) => newestTime(join(path, name))))
}

async function buildHost(folder = root, options = {}) {
  const { build: esbuild } = await import('esbuild')
  const common = { bundle: true, sourcemap: true, logLevel: 'warning', absWorkingDir: root, ...options }
  await esbuild({
    ...common,
    entryPoints: ['host/main.ts'],
    outfile: join(folder, 'out/host/main.js'),
    platform: 'node',
    format: 'esm',
    target: 'node20',
    packages: 'external',
  })
  // Preload scripts run in a sandbox, where only 'electron' can be required
  await esbuild({
    ...common,
    sourcemap: false,
    entryPoints: {
      bridge: 'host/bridge/bridge.ts',
      'notification-prompt': 'host/notifications/prompt-preload.ts',
    },
    outdir: join(folder, 'out/host'),
    outExtension: { '.js': '.cjs' },
    platform: 'browser',
    format: 'cjs',
    target: 'chrome130',
    external: ['electron'],
  })
}

async function buildOwnPages(folder = root) {
  const { build: esbuild } = await import('esbuild')
  await esbuild({
    absWorkingDir: root,
    logLevel: 'warning',
    entryPoints: ['renderer/main_window/main.ts', 'renderer/main_window/main.css'],
    outdir: join(folder, 'out/renderer/main_window'),
    bundle: true,
    minify: true,
    target: 'chrome130',
  })
  for (const page of ['renderer/main_window/index.html', 'renderer/notification_prompt/index.html'])
    cpSync(at(page), join(folder, 'out', page))
}

/** A development build talks to dev/services. */
async function buildWeb(folder = root, mode = 'development') {
  const { build: vite } = await import('vite')
  const outDir = join(folder, 'external/nalvoscribe-web/out')
  await vite({ configFile: at('web/vite.config.ts'), mode, logLevel: 'warn', build: { outDir } })
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  const [option, folder] = process.argv.slice(2)
  await (option === '--release' ? buildRelease(folder) : build({ force: option === '--force' }))
}
