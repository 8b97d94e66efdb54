/*
 * Checks the path from a settings file to what packaging does with it: the parsed settings, the
 * warnings, the electron-builder configuration and the entitlements for push messages. Each test
 * writes its own settings through `read`, which runs the real reader on a file in a temporary
 * folder. That folder is shared by the tests and removed after the last one.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { builderConfig, editions, findHelper, macEntitlements } from './builder-config.ts'
import { releaseWarnings } from './package-release.ts'
import { addPushEntitlements } from './push-entitlements.ts'
import { readReleaseSettings } from './release-settings.ts'

const folder = mkdtempSync(join(tmpdir(), 'release-'))
afterAll(() => rmSync(folder, { recursive: true }))

/**
 * Every call overwrites the same release.json, so a release must be read before the next call. A
 * string is written unchanged, which lets a test supply broken JSON; an object is serialised
 * first.
 */
function read(content: object | string) {
  const file = join(folder, 'release.json')
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content))
  return readReleaseSettings(file)
}

it('passes the service URLs to both the host and the web application', () => {
  const { host, webVariables, placeholders } = read({
    makerDomain: 'maker.test',
    apiHost: 'https://api.maker.test',
    web: { realtimeDatabase: { apiKey: 'key' } },
  })
  expect(host).toMatchObject({ makerDomain: 'maker.test', apiHost: 'https://api.maker.test' })
  expect(webVariables).toMatchObject({
    VITE_MAKER_DOMAIN: 'maker.test',
    VITE_HOSTS_PROD_API: 'https://api.maker.test',
    VITE_REALTIME_DATABASE_API_KEY: 'key',
  })
  // The issuer wasn't given, so its default placeholder remains and is reported.
  expect(placeholders).toContain('host.issuer: https://auth.nalvoscribe.invalid')
  // The two settings given above no longer count as placeholders, and the DEV hosts are left out
  // because a release doesn't use them.
  expect(placeholders.join()).not.toMatch(/apiHost|makerDomain|\.DEV\./)
})

it('warns about the example’s placeholders, its publisher and its missing helpers', () => {
  const warnings = releaseWarnings(read(readFileSync('release.example.json', 'utf8')), editions)
  // The order follows `releaseWarnings`: helpers, publisher, push profile, then one warning that
  // lists all placeholders. A further warning would make the arrays differ in length and fail the
  // test.
  expect(warnings).toEqual(
    [
      'macHelper',
      'windowsHelper',
      'publisherName',
      'macPushProfile',
      'web.hosts.PROD.vault: https://vault.nalvoscribe.invalid',
    ].map((text) => expect.stringContaining(text) as string),
  )
})

// Each row breaks one rule. The misspelt "isuer" matches no default, the number 7 stands where a
// string is expected, and web.makerDomain is refused because both programs share the top-level
// key.
it.each([
  ['{', "can't be read as JSON"],
  [{ host: { isuer: 'https://a.test' } }, 'host.isuer is not a setting'],
  [{ host: { issuer: 'http://localhost:4810' } }, 'host.issuer must be an https:// address'],
  [{ apiHost: 'https://a.test/' }, 'apiHost must not end in "/"'],
  [{ makerDomain: 'https://a.test' }, 'makerDomain must be a lower-case domain name'],
  [{ web: { agentId: 7 } }, 'web.agentId must be a string'],
  [{ web: { makerDomain: 'a.test' } }, 'use makerDomain at the top'],
])('rejects %j', (content, message) => {
  expect(() => read(content)).toThrow(message)
})

it('rejects a native helper that is configured but missing', () => {
  const release = read({ packaging: { windowsHelper: 'nowhere' } })
  // Reading the settings succeeds, and only the lookup throws. The expected path shows that a
  // relative helper path is resolved against the folder of the settings file, not the working
  // directory.
  expect(() => findHelper('win', release)).toThrow(join(folder, 'nowhere', 'NalvoBriskoHelper.exe'))
})

// e2e/packaged.test.ts can't check these, since it only builds an unsigned application folder.
it('configures the update feed, the publisher and the microphone entitlement', () => {
  const release = read({
    host: { updatesBaseUrl: 'https://u.test' },
    packaging: { publisherName: 'Maker Ltd' },
  })
  const configs = editions.map((edition) => builderConfig(edition, release, { built: 'a', output: 'b' }))
  expect(configs.map(({ publish }) => publish)).toEqual(
    ['latest', 'latest-universal', 'latest'].map((feed) => ({
      provider: 'generic',
      url: `https://u.test/${feed}/`,
    })),
  )
  const { mac, win } = configs[0]!
  expect(win?.signtoolOptions?.publisherName).toBe('Maker Ltd')
  for (const file of [mac?.entitlements, mac?.entitlementsInherit])
    expect(readFileSync(file!, 'utf8')).toMatch(/com\.apple\.security\.device\.audio-input<\/key>\s*<true\/>/)
})

it('adds what the push profile grants to the entitlements of the program', () => {
  const profile = join(folder, 'push.provisionprofile')
  const add = (id: string) => {
    const identifiers = `<key>com.apple.application-identifier</key><string>TEAM.${id}</string>
      <key>com.apple.developer.team-identifier</key><string>TEAM</string>`
    const environment = '<key>com.apple.developer.aps-environment</key><string>production</string>'
    // The extra characters around the text imitate the signature that encloses a real profile, so
    // the search has to find the keys inside other data.
    writeFileSync(profile, `\x30\x82${identifiers}${environment}\x00`)
    return addPushEntitlements({ entitlements: macEntitlements, profile, bundleIdentifier: 'test.app' })
  }
  const entitlements = add('test.app')
  expect(entitlements).toMatch(/aps-environment<\/key>\s*<string>production</)
  expect(entitlements).toMatch(/audio-input<\/key>\s*<true\/>/)
  // TEAM.other.app doesn't end in ".test.app", so the profile is refused although it grants all
  // three keys.
  expect(() => add('other.app')).toThrow(
    'is for TEAM.other.app. It must be a Developer ID profile for test.app',
  )
})
