// Builds what is stale: the host, its bridge script, the login page and the web application.
import {
  copyFileSync,
  existsSync,
  readdirSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
  mkdirSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'

const root = fileURLToPath(new URL('..', import.meta.url))
const at = (path) => join(root, path)

/** One bundle each: its sources decide whether it is stale, its stamp says when it was last built. */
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

// A test's environment would otherwise put React's slow development version into the program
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

function newestTime(path) {
  if (!existsSync(path)) return 0
  const { mtimeMs } = statSync(path)
  if (!statSync(path).isDirectory()) return mtimeMs
  const inside = readdirSync(path).filter((name) => name !== 'node_modules' && !/\.test\.tsx?$/.test(name))
  return Math.max(mtimeMs, ...inside.map((name) => newestTime(join(path, name))))
}

async function buildHost() {
  const { build: esbuild } = await import('esbuild')
  const common = { bundle: true, sourcemap: true, logLevel: 'warning', absWorkingDir: root }
  await esbuild({
    ...common,
    entryPoints: ['host/main.ts'],
    outfile: 'out/host/main.js',
    platform: 'node',
    format: 'esm',
    target: 'node20',
    packages: 'external',
  })
  // The windows' preloads run in a sandbox, where a script has nothing but 'electron' to require
  await esbuild({
    ...common,
    sourcemap: false,
    entryPoints: {
      bridge: 'host/bridge/bridge.ts',
      'notification-prompt': 'host/notifications/prompt-preload.ts',
    },
    outdir: 'out/host',
    outExtension: { '.js': '.cjs' },
    platform: 'browser',
    format: 'cjs',
    target: 'chrome130',
    external: ['electron'],
  })
}

async function buildOwnPages() {
  const { build: esbuild } = await import('esbuild')
  const folder = 'out/renderer/main_window'
  await esbuild({
    absWorkingDir: root,
    logLevel: 'warning',
    entryPoints: ['renderer/main_window/main.ts', 'renderer/main_window/main.css'],
    outdir: folder,
    bundle: true,
    minify: true,
    target: 'chrome130',
  })
  copyFileSync(at('renderer/main_window/index.html'), at(`${folder}/index.html`))
  mkdirSync(at('out/renderer/notification_prompt'), { recursive: true })
  copyFileSync(
    at('renderer/notification_prompt/index.html'),
    at('out/renderer/notification_prompt/index.html'),
  )
}

async function buildWeb() {
  const { build: vite } = await import('vite')
  rmSync(at('external/nalvoscribe-web/out'), { recursive: true, force: true })
  // The services' addresses of a development build are those of dev/services
  await vite({ configFile: at('web/vite.config.ts'), mode: 'development', logLevel: 'warn' })
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href)
  await build({ force: process.argv.includes('--force') })
