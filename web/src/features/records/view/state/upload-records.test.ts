/*
 * Checks batching, rejection of unsupported files and the mapping of outcomes to the queue in a
 * single run of eight files.
 */
import { expect, it } from 'vitest'
import { createRecordsViewStore } from '../../kit'
import { fakeClient } from '../view.testing'
import { uploadRecords } from './upload-records'

it('sends five files per call, skips one of an unknown type, and reports each outcome', async () => {
  const { addDocument } = fakeClient()
  const store = createRecordsViewStore('b1', 'p1')
  // The first call gets no answers, so its five files fail; the second accepts one file and
  // refuses the other.
  addDocument
    .mockResolvedValueOnce({ message: 'queued_offline', batch_response: [] })
    .mockResolvedValueOnce({ batch_response: [{ document_id: 'd6' }, { error_details: 'Refused' }] })
  const names = ['1.pdf', '2.pdf', '3.pdf', '4.pdf', '5.pdf', 'notes.docx', '6.JPG', '7.png']
  const entries = names.map((name) => ({
    file: new File(['x'], name),
    documentType: 'lr',
    documentDateMs: 1999,
  }))

  await expect(uploadRecords(store, entries)).rejects.toThrow('notes.docx is not a PDF, JPG or PNG file.')
  expect(addDocument.mock.calls.map(([{ files }]) => files.length)).toEqual([5, 2])
  expect(addDocument.mock.lastCall![0].batchRequests[0]).toEqual({
    documentType: 'lr',
    documentDate: 1,
    files: [{ contentType: 'image/jpeg', file_size: 1 }],
  })
  // Six failures come from the five of the first call and `notes.docx`, which keeps its place in
  // the queue though it was never sent.
  const outcomes = store.getState().uploadQueue.queue.map(({ status, documentId }) => documentId ?? status)
  expect(outcomes).toEqual([...Array<string>(6).fill('upload_failure'), 'd6', 'upload_failure'])
})
