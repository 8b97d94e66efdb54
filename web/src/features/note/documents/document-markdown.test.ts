/*
 * Tests how markdown is encoded, written to storage and prepared for copying. `storage` replaces
 * the transport and the request for a write URL, so a test chooses which URLs accept a write and
 * then checks which were tried, and in what order.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { setTransport } from '@/core/request'
import { scribeService } from '@/features/recording/engine'
import { decodeMarkdown, markdownToCopy, saveDocumentMarkdown } from './document-markdown'

const response = (ok: boolean) => ({
  ok,
  status: ok ? 200 : 403,
  // Saving reads the body even of a successful write, to tell a web page from a real answer.
  text: async () => '',
  json: async () => ({}),
})

/** A fake storage that accepts writes to these URLs only. */
function storage(accepted: string[]) {
  const request = vi.fn(async (url: string, _init?: RequestInit) => response(accepted.includes(url)))
  setTransport({ request })
  const data = { presigned_url: 'fresh' }
  const askUrl = vi
    .spyOn(scribeService, 'updateDocument')
    .mockResolvedValue({ ok: true, status_code: 200, data })
  const save = (editUrl?: string) => saveDocumentMarkdown('s1', 'd1', '# Café – हिन्दी 🩺', editUrl)
  return { request, askUrl, save, written: () => request.mock.calls.map(([url]) => url) }
}

// Restores `updateDocument`, so that the next case counts its calls from zero.
afterEach(() => vi.restoreAllMocks())

it('encodes the text so that it round-trips', async () => {
  const { save, request, askUrl } = storage(['given'])
  expect(await save('given')).toBe(true)
  expect(decodeMarkdown(request.mock.lastCall![1]!.body as string)).toBe('# Café – हिन्दी 🩺')
  expect(askUrl).not.toHaveBeenCalled()
})

// The last column lists the URLs written to. An old address is tried before the fresh one, and
// without an address the fresh one is the first.
it.each([
  ['an expired address', 'old', ['fresh'], true, ['old', 'fresh']],
  ['no address', undefined, ['fresh'], true, ['fresh']],
  ['a storage that refuses', 'old', [], false, ['old', 'fresh']],
])('with %s requests a fresh one', async (_name, editUrl, accepted, saved, written) => {
  const page = storage(accepted)
  expect(await page.save(editUrl)).toBe(saved)
  expect(page.written()).toEqual(written)
  expect(page.askUrl).toHaveBeenCalledOnce()
})

// `<u 9 or >` stays because its inside is not made of name="value" attributes. The escaped `\<u>`
// loses only its backslash, since tags are removed before backslashes.
it('copies no tags of styled text, and no backslashes', () => {
  const styled = '<mark data-color="red" style="color: inherit">5 mg</mark> <u>daily</u>'
  expect(markdownToCopy(`Hb <u 9 or > 12, ${styled}`)).toBe('Hb <u 9 or > 12, 5 mg daily')
  expect(markdownToCopy('36\\. Caries\n- 1\\. Rest\n\\<u>')).toBe('36. Caries\n- 1. Rest\n<u>')
})
