// Packages a release around empty stand-ins for Electron's executables, and starts what is inside on dev/shell.
import { execFileSync } from 'node:child_process'
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { extractAll } from '@electron/asar'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { editions } from '../dev/package/builder-config.ts'
import { packageRelease } from '../dev/package/package-release.ts'
import { readReleaseSettings } from '../dev/package/release-settings.ts'
import { startProgram } from './harness/program.ts'
import { until } from './harness/until.ts'

// Outside the repository, so that a package missing from the archive isn't found in the project's node_modules
const folder = mkdtempSync(join(tmpdir(), 'nalvoscribe-packaged-'))
const macContents = join(folder, 'latest/mac-arm64/NalvoScribe.app/Contents')
/**
 * Keyed by the names that `process.platform` uses, so the table of platforms below can index it
 * directly.
 */
const resources = {
  darwin: join(macContents, 'Resources'),
  win32: join(folder, 'latest/win-unpacked/resources'),
}
/**
 * The archive's contents are extracted to this folder once, after packaging. The later tests read
 * them as plain files and resolve packages from here.
 */
const app = join(resources.darwin, 'app')
const prebuilds = 'node_modules/@photostructure/sqlite/prebuilds'

const plist = (name: string) =>
  `<?xml version="1.0" encoding="UTF-8"?><plist version="1.0"><dict><key>CFBundleExecutable</key><string>${name}</string></dict></plist>`
/** The switches in Electron's executable, all on, behind the text by which they are found. */
const fuses = (states: string) => `dL7pKGdnNz796PbbjQWNKmHXBZaB9tsX\x01\x08${states}`
const macFramework = 'Contents/Frameworks/Electron Framework.framework/Electron Framework'
const electronHelper = 'electron/Electron.app/Contents/Frameworks/Electron Helper.app/Contents'
/**
 * Keys are paths below the temporary folder, values are file contents. The empty files only have
 * to exist where packaging expects them, whereas the property lists and the two files with
 * switches have content that is read or changed.
 */
const inputs = {
  'electron/Electron.app/Contents/Info.plist': plist('Electron'),
  'electron/Electron.app/Contents/MacOS/Electron': '',
  'electron/Electron.app/Contents/Resources/electron.icns': '',
  [`${electronHelper}/Info.plist`]: plist('Electron Helper'),
  [`${electronHelper}/MacOS/Electron Helper`]: '',
  [`electron/Electron.app/${macFramework}`]: fuses('11111111'),
  'electron/electron.exe': fuses('11111111'),
  'helper.app/Contents/MacOS/NalvoCareDesktopHelper': '',
  'helper/NalvoBriskoHelper.exe': '',
  'release.json': JSON.stringify({
    apiHost: 'https://api.release.test',
    host: { issuer: 'https://auth.release.test', bundleIdentifier: 'test.release.desktop' },
    web: { agentHost: 'https://agents.release.test' },
    packaging: { macHelper: 'helper.app', windowsHelper: 'helper' },
  }),
}

beforeAll(async () => {
  for (const [name, content] of Object.entries(inputs)) {
    // Several files share parent folders, and `recursive` also accepts a folder that is already
    // there.
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), content)
  }
  // Only the editions with the feed "latest" are built, which is the folder name that the paths
  // above rely on. The target "dir" leaves an unpacked program instead of an installer, so its
  // files can be read directly.
  await packageRelease({
    release: readReleaseSettings(join(folder, 'release.json')),
    editions: editions
      .filter(({ feed }) => feed === 'latest')
      .map((edition) => ({ ...edition, targets: ['dir'] })),
    output: folder,
    // Takes Electron from the prepared folder instead of a download. Signing and editing of
    // executables are switched off, because these files are not real programs that such tools
    // could process.
    adjust: (config) => ({
      ...config,
      electronDist: join(folder, 'electron'),
      disableAsarIntegrity: true,
      mac: { ...config.mac, identity: null },
      win: { ...config.win, signAndEditExecutable: false },
    }),
  })
  // Must follow packaging, which creates the archive. Every test that reads `app` depends on this
  // step.
  extractAll(join(resources.darwin, 'app.asar'), app)
}, 360_000)
afterAll(() => rmSync(folder, { recursive: true, force: true }))

it('describes the program to macOS', () => {
  // Whitespace between tags is removed, so that a key and its value are adjacent as in the
  // expected strings, however the file is indented.
  const info = readFileSync(join(macContents, 'Info.plist'), 'utf8').replaceAll(/>\s+</g, '><')
  for (const entry of [
    '<key>CFBundleIdentifier</key><string>test.release.desktop</string>',
    '<key>CFBundleURLSchemes</key><array><string>nalvodoc</string>',
    '<key>CFBundleIconFile</key><string>icon.icns</string>',
    '<key>NSMicrophoneUsageDescription</key><string>NalvoScribe records',
    '<key>NSAudioCaptureUsageDescription</key><string>NalvoScribe records',
  ])
    expect(info).toContain(entry)
})

it.each([
  ['darwin', 'native/mac/NalvoCareDesktopHelper.app/Contents/MacOS/NalvoCareDesktopHelper'],
  ['win32', 'native/windows/NalvoBriskoHelper/NalvoBriskoHelper.exe'],
] as const)('keeps SQLite’s binary and the native helper outside the archive on %s', (platform, helper) => {
  // The operating system loads a native library from a real file, not from inside an archive.
  const unpacked = join(resources[platform], 'app.asar.unpacked', prebuilds)
  // The exact list also fails when binaries of the other platform are packaged along with these.
  expect(readdirSync(unpacked)).toEqual([`${platform}-arm64`, `${platform}-x64`])
  expect(readdirSync(join(unpacked, `${platform}-x64`))).toEqual([expect.stringMatching(/\.node$/)])
  expect(existsSync(join(resources[platform], helper))).toBe(true)
})

it('lets no other program run code as this one', () => {
  // Read as latin1, each byte becomes one character, so the control bytes before the switches
  // compare exactly. All eight switches went in as 1, and the first, third and fourth must come
  // out as 0. The mac path steps up one folder because `macFramework` itself begins with
  // "Contents".
  for (const file of [join(macContents, '..', macFramework), join(resources.win32, '../NalvoScribe.exe')])
    expect(readFileSync(file, 'latin1')).toBe(fuses('01001111'))
})

it('contains the release URLs, and no development ones', () => {
  expect(readdirSync(app)).toEqual(['build', 'external', 'node_modules', 'out', 'package.json'])
  const addressesIn = (part: string) =>
    readdirSync(join(app, part), { recursive: true, encoding: 'utf8' })
      .filter((name) => /\.([cm]?js|html|css|json|map)$/.test(name))
      .flatMap(
        (name) =>
          readFileSync(join(app, part, name), 'utf8').match(
            /\w+\.release\.test|(localhost|127\.0\.0\.1):481\d/g,
          ) ?? [],
      )
  // Comparing whole sets works both ways: a release host that is missing fails, and so does a
  // development address that was left in.
  expect(new Set(addressesIn('out'))).toEqual(new Set(['api.release.test', 'auth.release.test']))
  expect(new Set(addressesIn('external'))).toEqual(new Set(['api.release.test', 'agents.release.test']))
})

it('starts as a packaged program, up to the login page', async () => {
  // The package has SQLite's binaries for its own system only
  const ownBinary = `${prebuilds}/${process.platform}-${process.arch}`
  // The source is relative to the working directory, so it comes from the project's own packages,
  // and it lands at the same relative place in the extracted program.
  cpSync(ownBinary, join(app, ownBinary), { recursive: true })
  // The host loads these only when it needs them
  const libraries = [
    'baileys',
    '@eneris/push-receiver',
    '@photostructure/sqlite',
    'electron-updater',
    '@sentry/node',
  ]
  // The imports run one after the other. The first that fails ends the process with an error code,
  // on which `execFileSync` throws.
  const script = libraries.map((name) => `await import('${name}')`).join(';')
  // With code given by `--eval`, package names are resolved from the working directory, so this
  // finds only what was packaged, or what lies in a folder above it.
  execFileSync(process.execPath, ['--input-type=module', '--eval', script], { cwd: app })

  const program = await startProgram({ installedIn: resources.darwin })
  try {
    // A call can fail while there is no page yet. It then counts as empty text, and the wait goes
    // on instead of ending the test.
    const text = () => program.call('evaluate', 'document.body.innerText').then(String, () => '')
    await until('the login page', async () => (await text()).includes('Login with Nalvo'))
    expect(program.output.join('')).toContain('main app ready {"isPackaged":true')
    // Checked after the login page is up, when the output of the start is there. The chunks are
    // joined because a message can be split between two of them.
    expect(program.output.join('')).not.toMatch(/Cannot find (module|package)/)
    const url = await program.call('evaluate', 'nalvoscribeWebApi.start()')
    // Fetching the returned address shows that the packaged web server really answers with a page
    // that refers to its built assets.
    expect(await (await fetch(String(url))).text()).toContain('/_next/static/')
  } finally {
    // Runs after a failed expectation too, so that no program is left running in the folder that
    // is deleted at the end.
    await program.stop()
  }
})
