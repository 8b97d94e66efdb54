// npm run bench [NAME]: measures what web/bench/ describes, in real Chromium, and prints a table for each.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { prepare } from './prepare.mjs'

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
const browser = await chromium.launch({ executablePath: chromiumPath(), args: ['--no-sandbox'] })

async function openPage() {
  const page = await browser.newPage()
  const devTools = await page.context().newCDPSession(page)
  await page.exposeFunction('heldMegabytes', async () => {
    await devTools.send('HeapProfiler.collectGarbage')
    const { usedSize, backingStorageSize } = await devTools.send('Runtime.getHeapUsage')
    return (usedSize + backingStorageSize) / 1e6
  })
  await page.route('**/speech.wav', (route) => route.fulfill({ path: speech }))
  await page.goto(served.url)
  await page.waitForFunction(() => 'runBench' in window)
  return page
}

try {
  const first = await openPage()
  const wanted = process.argv.slice(2)
  const names = await first.evaluate(() => window.benchNames)
  await first.close()
  const isWanted = (name) => wanted.length === 0 || wanted.includes(name)
  if (isWanted(firstScreenBench.name)) print(await firstScreenBench.run(browser))
  for (const name of names.filter(isWanted)) {
    const page = await openPage()
    print(await page.evaluate((name) => window.runBench(name), name))
    await page.close()
  }
} finally {
  await browser.close()
  await served.close()
  rmSync(folder, { recursive: true, force: true })
}

function print({ title, rows }) {
  console.log(`\n${title}`)
  const width = Math.max(...rows.map((row) => row.what.length))
  for (const { what, measured, target } of rows)
    console.log(`  ${what.padEnd(width)}  ${measured}${target ? `  (target: ${target})` : ''}`)
}
