/**
 * Turns a user-agent string into a browser name and a major.minor version by trying an ordered
 * list of patterns.
 */
const version = String.raw`(\d+\.\d+)`

/** The first match wins: most user-agent strings also name other browsers. */
const browsers: { name: string; mark: RegExp; version: RegExp; not?: RegExp }[] = [
  { name: 'Firefox', mark: /Firefox/, version: RegExp(`Firefox/${version}`) },
  { name: 'Opera', mark: /Opera|OPR\//, version: RegExp(`(?:Opera|OPR)/${version}`) },
  { name: 'Internet Explorer', mark: /Trident/, version: RegExp(`rv:${version}`) },
  { name: 'Edge', mark: /Edge|Edg\//, version: RegExp(`(?:Edge|Edg)/${version}`) },
  { name: 'Chrome', mark: /Chrome/, version: RegExp(`Chrome/${version}`) },
  { name: 'Safari', mark: /Safari/, version: RegExp(`Version/${version}`), not: /Chrome/ },
]

export function detectBrowser(userAgent: string): { browser: string; version: string } {
  const found = browsers.find(({ mark, not }) => mark.test(userAgent) && !not?.test(userAgent))
  return { browser: found?.name ?? 'Unknown', version: found?.version.exec(userAgent)?.[1] ?? 'Unknown' }
}
