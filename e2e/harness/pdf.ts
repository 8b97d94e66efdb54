import { getDocument } from 'pdfjs-dist/legacy/build/pdf.mjs'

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
