/*
 * Replaces the three outside dependencies of the note code, namely the scribe service, the storage
 * transport and global `fetch`, with in-memory fakes that share one mutable `server` object. Tests
 * change that object to choose what later reads return, which requests fail and when writes
 * finish, then check the store and the recorded updates. Call `serveNote` inside a running test,
 * because it registers its cleanup with `onTestFinished`.
 */
import { onTestFinished, vi } from 'vitest'
import { toResponse } from '@/core/http-message'
import { setTransport } from '@/core/request'
import { sessionOf, useAppStore, type SessionDocument } from '@/core/store'
import { scribeService, splitSessionDocuments } from '@/features/recording/engine'
import { aguiRunRegistry, cancelAgentRun } from '../generation/run-registry'
import { decodeMarkdown, encodeMarkdown } from './document-markdown'
import { discardUnsavedContent } from './saving/unsaved-requests'

interface StoredNote {
  json?: unknown
  /**
   * Left undefined, storage answers 404, which `readDocumentMarkdown` treats as nothing stored.
   */
  markdown?: string
  record?: Partial<SessionDocument>
}

let documentCount = 0

/** Sets up one templated note in the session "s1", with a fake server that stores and generates it. */
export function serveNote({ json = null, markdown, record }: StoredNote = {}) {
  // Save queues and known versions live in module-level maps keyed by document, so a fresh id
  // keeps one test's state out of the next.
  const documentId = `d${++documentCount}`
  const server = {
    json,
    /** The object behind the presigned URLs. */
    body: markdown === undefined ? undefined : encodeMarkdown(markdown),
    details: {},
    /** While set, each kind of request fails with this status. */
    refuses: {} as { read?: number; storage?: number; write?: number },
    /** Writes wait for this. */
    gate: Promise.resolve(),
    updates: [] as Record<string, unknown>[],
    runs: [] as ReadableStreamDefaultController<Uint8Array>[],
  }

  vi.spyOn(scribeService, 'getDocument').mockImplementation(async () => ({
    ok: (server.refuses.read ?? 200) === 200,
    status_code: server.refuses.read ?? 200,
    data: { tiptap_json: server.json, presigned_url: 'https://storage.test/note', ...server.details },
  }))
  vi.spyOn(scribeService, 'updateDocument').mockImplementation(async (update) => {
    // Recorded before the gate, so a test can see a request that is still held.
    server.updates.push({ ...update })
    await server.gate
    // The refusal is read after the gate, so it can be set while a write waits. A rename carries
    // no JSON and leaves the stored one alone.
    if (server.refuses.write === undefined && update.tiptap_json)
      server.json = JSON.parse(JSON.stringify(update.tiptap_json))
    return {
      ok: (server.refuses.write ?? 200) === 200,
      status_code: server.refuses.write ?? 200,
      data: { presigned_url: 'https://storage.test/note' },
    }
  })
  // Uses the write status but does not wait for the gate. With 404, `deleteNoteDocument` still
  // counts the note as deleted.
  vi.spyOn(scribeService, 'deleteDocument').mockImplementation(async () => ({
    ok: (server.refuses.write ?? 200) === 200,
    status_code: server.refuses.write ?? 200,
  }))
  setTransport({
    async request(_url, init) {
      if (init?.method !== 'PUT')
        return toResponse(
          server.refuses.storage ?? (server.body === undefined ? 404 : 200),
          server.body ?? '',
        )
      // The same gate as the JSON update, so both halves of a save are held together.
      await server.gate
      if (server.refuses.write === undefined) server.body = init.body as string
      return toResponse(server.refuses.write ?? 200, '')
    },
  })
  vi.stubGlobal('fetch', async () => {
    // `start` runs during construction, so the controller is in `runs` before the caller gets its
    // response.
    const body = new ReadableStream<Uint8Array>({ start: (controller) => void server.runs.push(controller) })
    return { ok: true, status: 200, body }
  })

  useAppStore.setState(useAppStore.getInitialState(), true)
  const store = useAppStore.getState()
  const listed = { document_id: documentId, document_type: 'custom', template_id: 'soap', status: 'success' }
  store.setSessionV2Content('s1', splitSessionDocuments([listed]))
  store.setSessionV2Document('s1', documentId, { document_name: 'SOAP', ...record })

  onTestFinished(() => {
    for (const streamKey of aguiRunRegistry.keys()) cancelAgentRun(streamKey)
    discardUnsavedContent(documentId)
    vi.restoreAllMocks()
    vi.unstubAllGlobals()
  })
  return {
    documentId,
    server,
    record: () => sessionOf('s1')!.documents.find(({ document_id }) => document_id === documentId),
    saveStatus: (key = documentId) => sessionOf('s1')!.ui.save_status_by_doc[key],
    storedMarkdown: () => decodeMarkdown(server.body ?? ''),
    jsonWrites: () => server.updates.filter((update) => update.tiptap_json).length,
    /** Sends events on the latest run's stream. */
    emit(...events: object[]) {
      for (const event of events)
        server.runs.at(-1)!.enqueue(new TextEncoder().encode(`data: ${JSON.stringify(event)}\n\n`))
    },
    /** Holds all writes until the returned function is called. */
    holdWrites() {
      // The promise executor runs at once, so `release` is already the real resolver when
      // returned. Writes already waiting on the earlier gate are not held.
      let release = () => {}
      server.gate = new Promise((resolve) => (release = resolve))
      return release
    },
  }
}

export const textDocument = (text: string) => ({
  type: 'doc',
  content: [{ type: 'paragraph', content: [{ type: 'text', text }] }],
})
