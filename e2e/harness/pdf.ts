import { getDocument } from 'pdfjs-dist/legacy/build/pdf.mjs'

/** How far from the upper edge of a PDF's first page the text stands, in points. */
export async function topInPdf(data: Uint8Array, text: string): Promise<number> {
  const page = await (await getDocument({ data }).promise).getPage(1)
  const { items } = await page.getTextContent()
  const item = items.find((one) => 'str' in one && one.str.includes(text))
  if (!item || !('str' in item)) throw new Error(`The first page lacks "${text}".`)
  return page.view[3]! - (item.transform as number[])[5]!
}

/** The text of a PDF, given by its URL or its bytes, on one line. */
export async function textOfPdf(source: string | Uint8Array): Promise<string> {
  const data = typeof source === 'string' ? await (await fetch(source)).arrayBuffer() : new Uint8Array(source)
  const pdf = await getDocument({ data }).promise
  const pages = await Promise.all(
    Array.from({ length: pdf.numPages }, async (_, index) => (await pdf.getPage(index + 1)).getTextContent()),
  )
  return pages
    .flatMap(({ items }) => items.map((item) => ('str' in item ? item.str : '')))
    .join(' ')
    .replace(/\s+/g, ' ')
}
