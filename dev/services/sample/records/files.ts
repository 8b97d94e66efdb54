// The files of the sample records, generated at run time: PDFs of plain text, and drawings in place of photos.

export interface SampleFile {
  type: 'PDF' | 'IMG' | 'HTML'
  contentType: string
  bytes: Uint8Array
}

/** An A4 PDF with one page for each list of lines; the first line of a page is its heading. */
export function pdfFile(pages: string[][]): SampleFile {
  // Parentheses delimit a PDF string and a backslash escapes, so all three need a backslash in
  // front: 'a (b)' becomes 'a \(b\)'.
  const escape = (line: string) => line.replace(/[\\()]/g, '\\$&')
  const font = (name: string) =>
    `<< /Type /Font /Subtype /Type1 /BaseFont /${name} /Encoding /WinAnsiEncoding >>`
  // Position decides the object number, counted from 1: catalog 1, page tree 2, bold font 3,
  // regular font 4. Page i then takes 5 + 2i and its content 6 + 2i, so the third page is 9 and
  // 10. An object added before the pages would break these references.
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    `<< /Type /Pages /Count ${pages.length} /Kids [${pages.map((_, i) => `${5 + 2 * i} 0 R`).join(' ')}] >>`,
    font('Helvetica-Bold'),
    font('Helvetica'),
    ...pages.flatMap(([heading = '', ...lines], i) => {
      // The ' operator moves down one 20-point line before it draws, so the first line sits at 780
      // - 14 - 20 = 746. Long lines are not wrapped.
      const content = [
        `BT /H 18 Tf 56 780 Td (${escape(heading)}) Tj /T 11 Tf 20 TL 0 -14 Td`,
        ...lines.map((line) => `(${escape(line)}) '`),
        `ET BT /T 9 Tf 56 40 Td (Sample document, page ${i + 1} of ${pages.length}) Tj ET`,
      ].join('\n')
      return [
        `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents ${6 + 2 * i} 0 R` +
          ' /Resources << /Font << /H 3 0 R /T 4 0 R >> >> >>',
        `<< /Length ${content.length} >>\nstream\n${content}\nendstream`,
      ]
    }),
  ]
  let text = '%PDF-1.4\n'
  // An offset is the text length before its object is added. Each table entry must be exactly 20
  // bytes, hence the padding and the space before the line break.
  const offsets = objects.map((object, i) => {
    const offset = text.length
    text += `${i + 1} 0 obj\n${object}\nendobj\n`
    return `${String(offset).padStart(10, '0')} 00000 n \n`
  })
  const size = objects.length + 1
  // `text.length` is read before the append, so it is the offset of 'xref' itself.
  text += `xref\n0 ${size}\n0000000000 65535 f \n${offsets.join('')}trailer\n<< /Size ${size} /Root 1 0 R >>\nstartxref\n${text.length}\n%%EOF\n`
  // One character becomes one byte, which the offsets and stream lengths rely on. Text must stay
  // within Latin-1, as 'µ' and '³' do.
  return { type: 'PDF', contentType: 'application/pdf', bytes: Uint8Array.from(text, (c) => c.charCodeAt(0)) }
}

/** A strip of ECG paper with a caption. */
export function photoFile(caption: string, beats: number): SampleFile {
  // One beat is 150 units wide and ends at the height where it began, so beats join up. Scaling by
  // 6 / beats fits any number into 900: 7 × 150 × 6 / 7 = 900.
  const beat = 'h24 q8 -16 16 0 h12 l5 10 l8 -110 l8 128 l5 -28 h16 q16 -34 32 0 h24'
  const trace = `M0 0 ${Array.from({ length: beats }, () => beat).join(' ')}`
  const svg =
    '<svg xmlns="http://www.w3.org/2000/svg" width="900" height="420" font-family="sans-serif">' +
    '<pattern id="grid" width="20" height="20" patternUnits="userSpaceOnUse">' +
    '<path d="M0 0H20V20" fill="none" stroke="#f0b9b9"/></pattern>' +
    '<rect width="900" height="420" fill="#fff6f4"/><rect width="900" height="420" fill="url(#grid)"/>' +
    `<path d="${trace}" transform="translate(0 280) scale(${6 / beats} 1)" fill="none" stroke="#222" stroke-width="2"/>` +
    `<text x="24" y="48" font-size="24">${caption}</text></svg>`
  return { type: 'IMG', contentType: 'image/svg+xml', bytes: new TextEncoder().encode(svg) }
}

export const htmlFile = (title: string, body: string): SampleFile => ({
  type: 'HTML',
  contentType: 'text/html',
  bytes: new TextEncoder().encode(
    `<!doctype html><html><head><meta charset="utf-8"><title>${title}</title><style>` +
      'body{font:14px/1.5 sans-serif;margin:24px}td,th{border:1px solid #ccc;padding:4px 10px;text-align:left}' +
      `table{border-collapse:collapse}</style></head><body><h2>${title}</h2>${body}</body></html>`,
  ),
})
