import { beforeEach, describe, expect, it, vi } from 'vitest'
import { setTransport } from '@/core/request'
import { useAppStore } from '@/core/store'
import { decodeMarkdown, encodeMarkdown } from '@/features/note'
import {
  ensureContextDocument,
  isPartnerAgentSource,
  scribeService,
  seedPartnerContext,
} from '@/features/recording/engine'
import { wireFeatures } from './wire-features'

wireFeatures()

const READ = 'https://storage/read'
const WRITE = 'https://storage/write'
const HEADING = '## Patient information — for reference only, not used in output generation'

/** A session whose context document holds this text at the server; undefined: it has none. */
function openSession(stored?: { status: number; text?: string }, summary = 'Allergic to पेनिसिलिन') {
  const written: string[] = []
  setTransport({
    request: async (url, init) => {
      if (url === WRITE) written.push(decodeMarkdown(init?.body as string))
      const text = url === READ ? encodeMarkdown(stored?.text ?? '') : JSON.stringify({ summary })
      const status = url === READ ? (stored?.status ?? 404) : 200
      return {
        status,
        ok: status === 200,
        text: async () => text,
        json: async () => JSON.parse(text) as unknown,
      }
    },
  })
  const store = useAppStore.getState()
  store.clearSessionV2Content('s1')
  store.setSessionV2Content('s1', {})
  if (stored) {
    const document = { document_id: 'c1', document_type: 'context', get_url: READ, content: null }
    store.addSessionV2Document('s1', document as never)
  }
  return { written, context: () => useAppStore.getState().sessionV2ContentById.s1!.context }
}

const create = vi.spyOn(scribeService, 'createDocument')

beforeEach(() => {
  const data = { document_id: 'c1', presigned_url: WRITE }
  create.mockReset().mockResolvedValue({ status_code: 200, data })
  vi.spyOn(scribeService, 'updateDocument').mockResolvedValue({ status_code: 200, data })
  const read = { presigned_url: READ }
  vi.spyOn(scribeService, 'getDocument').mockResolvedValue({ status_code: 200, data: read })
})

it('creates the Context document once for concurrent callers', async () => {
  const { context } = openSession()
  expect(await Promise.all([ensureContextDocument('s1'), ensureContextDocument('s1')])).toEqual(['c1', 'c1'])
  expect(await ensureContextDocument('s1')).toBe('c1')
  expect(create).toHaveBeenCalledOnce()
  expect(context()).toHaveLength(1)
})

describe("a partner's summary", () => {
  it('becomes the text of a new Context document', async () => {
    const { written, context } = openSession()
    expect(await seedPartnerContext('s1', 'c')).toBe(true)
    expect(written).toEqual([`${HEADING}\n\nAllergic to पेनिसिलिन`])
    expect(context()[0]?.content).toBe(written[0])
    expect(useAppStore.getState().sessionV2ContentById.s1?.ui.context_summary_loading).toBe(false)
  })

  it("goes above the doctor's own text, once", async () => {
    const stored = { status: 200, text: 'My own notes' }
    const { written } = openSession(stored)
    expect(await seedPartnerContext('s1', 'c')).toBe(true)
    expect(written).toEqual([`${HEADING}\n\nAllergic to पेनिसिलिन\n\nMy own notes`])
    stored.text = written[0]!
    expect(await seedPartnerContext('s1', 'c')).toBe(true)
    expect(written).toHaveLength(1)
  })

  it.each(['', 'Typed'])('goes above "%s" in a document that was never saved', async (content) => {
    const { written } = openSession({ status: 404 })
    useAppStore.getState().setSessionV2Document('s1', 'c1', { content })
    vi.spyOn(scribeService, 'getDocument').mockResolvedValue({ status_code: 200, data: {} })
    expect(await seedPartnerContext('s1', 'c')).toBe(true)
    expect(written).toEqual([[`${HEADING}\n\nAllergic to पेनिसिलिन`, content].filter(Boolean).join('\n\n')])
  })

  it.each([
    ['the document can not be read', { status: 403 }, 'Text'],
    ['it is blank', undefined, '  '],
  ])('is not written when %s', async (_name, stored, summary) => {
    const { written } = openSession(stored, summary)
    expect(await seedPartnerContext('s1', 'c')).toBe(false)
    expect(written).toEqual([])
  })

  it('comes from one partner only', () => {
    expect([
      isPartnerAgentSource('RodadAruzur'),
      isPartnerAgentSource('other'),
      isPartnerAgentSource(null),
    ]).toEqual([true, false, false])
  })
})
