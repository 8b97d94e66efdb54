// npm run bench [NAME]: runs the benchmarks in web/bench/ in real Chromium, and prints a table for each. Exits with 1
// if a target is missed or a benchmark fails. Times need a quiet machine, so CI does not run this.
import { mkdtempSync, rmSync } from 'node:fs'
import { availableParallelism, loadavg, tmpdir } from 'node:os'
import { join } from 'node:path'
import { prepare } from './prepare.mjs'

// Static imports are evaluated before any statement here, so the modules below are imported
// dynamically to load only once prepare has finished.
await prepare({ forTests: true })
const { chromium } = await import('playwright-core')
const { chromiumPath } = await import('./shell/browser.ts')
const { servePage } = await import('./serve-page.ts')
const { writeSpeech } = await import('./speech.ts')
const { firstScreenBench } = await import('./first-screen-bench.mjs')

const folder = mkdtempSync(join(tmpdir(), 'nalvoscribe-bench-'))
const speech = join(folder, 'speech.wav')
writeSpeech(speech)
const served = await servePage('bench/index.html')
const browser = await chromium.launch({
  executablePath: chromiumPath(),
  args: ['--no-sandbox', '--use-fake-ui-for-media-stream', '--use-fake-device-for-media-stream'],
})

/**
 * Opens a page that is ready to run benchmarks. The exposed function and the route are set up
 * before the navigation, so the page's scripts can use both from the start.
 */
async function openPage() {
  const page = await browser.newPage()
  const devTools = await page.context().newCDPSession(page)
  await page.exposeFunction('heldMegabytes', async () => {
    // Collecting garbage first leaves only memory that is still reachable. The sum adds array
    // buffers, which lie outside the JavaScript heap: 30 MB of heap and 12 MB of buffers give 42.
    await devTools.send('HeapProfiler.collectGarbage')
    const { usedSize, backingStorageSize } = await devTools.send('Runtime.getHeapUsage')
    return (usedSize + backingStorageSize) / 1e6
  })
  await page.route('**/speech.wav', (route) => route.fulfill({ path: speech }))
  await page.goto(served.url)
  await page.waitForFunction(() => 'runBench' in window)
  return page
}

async function runInPage(name) {
  const page = await openPage()
  // Each benchmark gets a page of its own, closed even when the run rejects, so one can't leave
  // memory or state to the next.
  return page.evaluate((name) => window.runBench(name), name).finally(() => page.close())
}

/**
 * Collects unknown names, benchmarks that failed and missed targets. Any entry makes the exit code
 * 1.
 */
const misses = []

try {
  // This page serves only to read the list of benchmark names.
  const first = await openPage()
  const wanted = process.argv.slice(2)
  const names = await first.evaluate(() => window.benchNames)
  await first.close()
  const isWanted = (name) => wanted.length === 0 || wanted.includes(name)
  const known = [firstScreenBench.name, ...names]
  for (const name of wanted.filter((name) => !known.includes(name)))
    misses.push(`${name}: no such benchmark. There are: ${known.join(', ')}`)
  for (const name of known.filter(isWanted)) {
    try {
      print(
        name,
        name === firstScreenBench.name ? await firstScreenBench.run(browser) : await runInPage(name),
      )
    } catch (error) {
      // A failure is recorded rather than rethrown, so the remaining benchmarks still run.
      console.error(`\n${name} failed:`, error)
      misses.push(`${name}: did not finish`)
    }
  }
} finally {
  await browser.close()
  await served.close()
  rmSync(folder, { recursive: true, force: true })
}

// Index 1 is the five-minute average, which helps to judge whether the machine was quiet.
console.log(`\nLoad: ${loadavg()[1].toFixed(1)} on ${availableParallelism()} cores`)
console.log(misses.length ? ['Missed:', ...misses].join('\n  ') : 'Every target was met.')
if (misses.length) process.exitCode = 1

/**
 * A row without a target gets a blank verdict and can't count as a miss. Padding to 4, the length
 * of "MISS", keeps the columns aligned.
 */
function print(name, { title, rows }) {
  console.log(`\n${title} (${name})`)
  const width = Math.max(...rows.map((row) => row.what.length))
  for (const { what, measured, target } of rows) {
    const verdict = !target ? '' : target.isMet ? 'ok' : 'MISS'
    const result = target ? `${measured}  (target: ${target.text})` : measured
    console.log(`  ${verdict.padEnd(4)}  ${what.padEnd(width)}  ${result}`)
    if (verdict === 'MISS') misses.push(`${name}: ${what}: ${result}`)
  }
}
