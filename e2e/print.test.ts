/*
 * Prints one generated page through the bridge and measures the PDF with pdf.js: paper size, page
 * count, text, heading height and left edge. The HTML goes into the application's page as a
 * string, and the PDF returns as an array of byte values. The stylesheet is linked by a path in
 * the test's app folder, so the heading has its expected size only if the printed HTML can load
 * files from there.
 */
import { rmSync, writeFileSync } from 'node:fs'
import { getDocument } from 'pdfjs-dist/legacy/build/pdf.mjs'
import { expect, it } from 'vitest'
import type { BridgeObjects } from '../host/bridge/contract.ts'
import { applicationPage } from './harness/consultation.ts'
import { startProgram } from './harness/program.ts'
import { signedInFolder } from './harness/signed-in.ts'
import { appFolderWith } from './harness/test-page.ts'

declare const printApi: BridgeObjects['printApi']

/** An A4 prescription with a realistically large letterhead image. */
function prescription(): string {
  // The long comment inside the image gives it its size. Base64 adds a third, so 1,900,000
  // characters become more than 2,530,000, above the limit checked in the test.
  const picture = Buffer.from(
    `<svg xmlns="http://www.w3.org/2000/svg" width="600" height="60"><rect width="600" height="60" fill="#0b6b72"/>
    <text x="20" y="40" font-size="28" fill="white">Sample Clinic</text><!--${'x'.repeat(1_900_000)}--></svg>`,
  ).toString('base64')
  // Sixty rows that may not break inside, enough to run over three pages.
  const rows = Array.from(
    { length: 60 },
    (_, i) => `<tr><td>${i + 1}</td><td>पैरासिटामोल ५०० मि.ग्रा.</td><td>दिन में तीन बार, भोजन के बाद</td></tr>`,
  )
  return `<!doctype html><meta charset="utf-8"><title>Prescription</title><link rel="stylesheet" href="/print-test.css">
  <style>
    body { margin: 20mm; font: 12pt 'Noto Sans Devanagari', sans-serif }
    table { width: 100%; border-collapse: collapse }
    th { background: #ffe08a } td, th { border: 1px solid #999; padding: 2mm; text-align: left }
    tr { break-inside: avoid } thead { display: table-header-group }
  </style>
  <img src="data:image/svg+xml;base64,${picture}" style="width: 100%">
  <h1>नुस्ख़ा · Prescription</h1><p id="script"></p>
  <table><thead><tr><th>#</th><th>दवा</th><th>निर्देश</th></tr></thead>${rows.join('')}</table>
  <script>document.getElementById('script').textContent = 'Scripts ran'</script>`
}

it('prints a large styled page with Devanagari text on A4', async () => {
  const userData = signedInFolder()
  const appFolder = appFolderWith({
    'index.html': '<!doctype html><title>Test page</title>',
    'print-test.css': 'h1 { font-size: 30pt; color: #0b6b72 }',
  })
  const program = await startProgram({ userData, settings: { appFolder } })
  try {
    const page = await applicationPage(program)
    const html = prescription()
    expect(html.length).toBeGreaterThan(2_500_000)
    const bytes = await page.evaluate(async (given) => Array.from(await printApi.htmlToPdf(given)), html)
    const data = Uint8Array.from(bytes)
    // For inspecting the PDF by hand
    if (process.env['PRINTED_PDF']) writeFileSync(process.env['PRINTED_PDF'], data)

    // Comes after the optional writing of the file, since pdf.js may take over the buffer of the
    // array it is given.
    const pdf = await getDocument({ data }).promise
    const first = await pdf.getPage(1)
    const { items } = await first.getTextContent()
    // Some items only mark structure and have no `str`, so they count as empty text.
    const text = items.map((item) => ('str' in item ? item.str : '')).join('')
    const heading = items.find((item) => 'str' in item && item.str.includes('Prescription'))
    // `view` holds the left, bottom, right and top edges in points, so these two are width and
    // height when the page starts at zero.
    expect(first.view[2]! / first.view[3]!).toBeCloseTo(210 / 297, 3)
    // 297 mm are about 841.9 points. The precision of -1 allows a difference of less than 5
    // points, for rounding of the paper size.
    expect(first.view[3]).toBeCloseTo((297 / 25.4) * 72, -1)
    expect(pdf.numPages).toBe(3)
    expect(text).toContain('तीन बार, भोजन के बाद')
    // The HTML contains a script that would write this text, so its absence shows that scripts
    // stay off while printing.
    expect(text).not.toContain('Scripts ran')
    // The 30 points come from the linked stylesheet, not from the styles within the HTML.
    expect(heading && 'height' in heading && heading.height).toBeCloseTo(30)
    // Only the page's own 20 mm, with no extra PDF margin
    const title = items.find((item) => 'str' in item && item.str)
    // The fifth number of the transform is the distance from the left. 20 mm are about 56.7 points
    // and the limit is about 85, so another 10 mm of margin would fail.
    expect(title && 'transform' in title && title.transform[4]).toBeLessThan((30 / 25.4) * 72)
  } finally {
    // The program has to stop before its data folder is deleted.
    await program.stop()
    for (const folder of [userData, appFolder]) rmSync(folder, { recursive: true, force: true })
  }
})
