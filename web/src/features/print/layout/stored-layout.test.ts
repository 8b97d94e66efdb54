/*
 * Checks the translation between stored letterhead elements and the editing state in both
 * directions. Small builders make the stored elements, and `serve` replaces `fetch`, so that a
 * test decides which bytes, type and status an image download gives. The real `fetch` is put back
 * after each test.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import { DEFAULT_PRINT_LAYOUT, emptySide, type PrintLayoutState } from './state'
import { parsePrintLayout, serializePrintLayout } from './stored-layout'

const image = (height: number, unit = 'mm') =>
  ({ type: 'image', url: 'https://files.test/h', width: 210, height, unit }) as const
const margin = (height: number) => ({ type: 'margin', width: 210, height, unit: 'mm' }) as const
const saved = async (state: PrintLayoutState) => (await serializePrintLayout(state)).data

function serve(bytes: string, type: string, status = 200) {
  // Turns each character into one byte. A Blob made from the string itself would encode '\x89' as
  // two UTF-8 bytes, and the image signature would be lost.
  const body = new Blob([Uint8Array.from(bytes, (letter) => letter.charCodeAt(0))], { type })
  vi.stubGlobal('fetch', async () => ({ ok: status === 200, status, blob: async () => body }))
}
afterEach(() => vi.unstubAllGlobals())

// 95 mm is 9.5 cm and is cut to the saved maximum of 8; 15 mm is 1.5 cm and is raised to the
// minimum of 2.
it.each([
  [image(80), 8],
  [image(95), 8],
  [image(15), 2],
  [image(4, 'cm'), 4],
])('reads the header %j as %d cm', (header, heightCm) => {
  expect(parsePrintLayout(header, null).header.heightCm).toBe(heightCm)
})

it('saves only the active tab, and nothing when switched off', async () => {
  // Two margins make the simple layout the active tab, so the header image added here must not
  // show up in the first save.
  const state: PrintLayoutState = {
    ...parsePrintLayout(margin(45), margin(25)),
    header: { ...emptySide(2.4), originalImage: 'data:image/JPEG;base64,AAAA' },
  }
  expect(await saved(state)).toEqual({ header: margin(45), footer: margin(25) })
  expect(await saved({ ...state, activeTab: 'upload' })).toEqual({
    header: { type: 'image', data: 'AAAA', content_type: 'image/jpeg', width: 210, height: 24, unit: 'mm' },
    footer: null,
  })
  expect(await saved({ ...state, enabled: false })).toEqual({ header: null, footer: null })
})

describe('a stored image', () => {
  // This header has only a URL, so saving it has to go through `fetch`.
  const state = { ...DEFAULT_PRINT_LAYOUT, header: parsePrintLayout(image(30), null).header }

  it.each([
    ['\x89PNG\r\n\x1a\n', 'image/png'],
    ['\xff\xd8\xff\xe0', 'image/jpeg'],
    ['GIF89a', 'image/gif'],
    ['RIFF1234WEBPVP8 ', 'image/webp'],
  ])('served with a generic type is recognised by its bytes (%#)', async (bytes, content_type) => {
    serve(bytes, 'application/octet-stream')
    expect(await saved(state)).toMatchObject({ header: { content_type, data: btoa(bytes), height: 30 } })
  })

  it.each([
    ['an error page', '<html>', 'text/html', 200],
    ['a failed download', 'GIF89a', 'image/gif', 404],
  ])('is never replaced by null after %s', async (_name, bytes, type, status) => {
    serve(bytes, type, status)
    await expect(serializePrintLayout(state)).rejects.toThrow(/image/)
  })
})
