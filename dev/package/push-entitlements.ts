// macOS delivers push messages only to a program that is signed with the entitlements of a provisioning profile.
import { readFileSync } from 'node:fs'
import { PackagingError } from './release-settings.ts'

const granted = [
  'com.apple.application-identifier',
  'com.apple.developer.team-identifier',
  'com.apple.developer.aps-environment',
]

/** Adds what the profile grants to an entitlements file. Returns the new file's content. */
export function addPushEntitlements(options: {
  entitlements: string
  profile: string
  bundleIdentifier: string
}): string {
  const { entitlements, profile, bundleIdentifier } = options
  const fail = (problem: string) => {
    throw new PackagingError(
      `packaging.macPushProfile names ${profile}, which ${problem}. It must be a Developer ID profile for ${bundleIdentifier} with push notifications.`,
    )
  }
  let content = ''
  try {
    content = readFileSync(profile, 'latin1')
  } catch {
    fail("can't be read")
  }
  // A profile is a property list inside a signature, so its text can be searched.
  const entries = granted.map((key) => {
    const value = new RegExp(`<key>${key}</key>\\s*<string>([^<]+)</string>`).exec(content)?.[1]
    if (!value) return fail(`doesn't grant ${key}`)
    if (key === granted[0] && !value.endsWith(`.${bundleIdentifier}`)) fail(`is for ${value}`)
    return `  <key>${key}</key>\n    <string>${value}</string>\n  `
  })
  return readFileSync(entitlements, 'utf8').replace('</dict>', `${entries.join('')}</dict>`)
}
