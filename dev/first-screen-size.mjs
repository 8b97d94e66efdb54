// Fails when the scripts of the first screen outgrow their budget. With --list, also shows what they consist of.
import { firstScreenScripts, limitKilobytes } from './first-screen-scripts.mjs'

const { chunks, kilobytes } = await firstScreenScripts()
const isOver = kilobytes > limitKilobytes

if (isOver || process.argv.includes('--list')) {
  const bySource = new Map()
  for (const { bytes, modules } of chunks) {
    // Modules are measured before minification, so each gets its share of its script
    const total = Object.values(modules).reduce((sum, length) => sum + length, 0) || 1
    for (const [id, length] of Object.entries(modules)) {
      const source =
        /.*node_modules\/((?:@[^/]+\/)?[^/]+)/.exec(id)?.[1] ??
        /web\/src\/((?:[^/]+\/){1,3})/.exec(id)?.[1] ??
        'other'
      bySource.set(source, (bySource.get(source) ?? 0) + (length / total) * bytes)
    }
  }
  for (const [source, bytes] of [...bySource].sort((a, b) => b[1] - a[1]).slice(0, 50))
    console.log(`${(bytes / 1024).toFixed(1).padStart(7)} kB  ${source}`)
}
console.log(
  `The first screen loads ${kilobytes.toFixed(0)} kB of scripts; the limit is ${limitKilobytes} kB.`,
)
if (isOver) console.log('Load what the first paint does not need with import().')
process.exit(isOver ? 1 : 0)
