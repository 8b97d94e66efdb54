/*
 * Checks the upload plans and the provider lookup without sending a request. `plan` returns just
 * the form fields of the presigned route, `backend` the whole plan of the binary route, both for
 * empty blobs, since only the name and MIME type matter here.
 */
import { expect, it } from 'vitest'
import { AwsStorageProvider, BackendStorageProvider, lookupStorageProvider } from './storage'

const plan = (fields: Record<string, string>, type = 'audio/mpeg') =>
  new AwsStorageProvider().prepareUpload({
    fileName: '3.mp3',
    blob: new Blob([], { type }),
    upload: { uploadData: { url: 'http://s', fields } },
  }).formFields
const backend = (upload: string, fileName: string, type = '') =>
  new BackendStorageProvider().prepareUpload({ fileName, blob: new Blob([], { type }), upload })

it('fills in a presigned form and leaves its other fields as they are', () => {
  expect(plan({ key: 'a/${filename}/${filename}', policy: '${filename}' })).toEqual({
    key: 'a/3.mp3/3.mp3',
    policy: '${filename}',
    'Content-Type': 'audio/mpeg',
  })
  // Field names are compared with their case, so a lower-case 'content-type' does not stop the
  // default from being added after the form's own fields.
  expect(Object.keys(plan({ 'content-type': 'x', key: 'k' }, '')!)).toEqual([
    'content-type',
    'key',
    'Content-Type',
  ])
  expect(plan({ 'Content-Type': 'x' })).toEqual({ 'Content-Type': 'x' })
})

// The rows cover trailing slashes and escaping, an upper-case extension, an unknown extension with
// a listed blob type, and one where neither is known.
it.each([
  ['http://s/up//', '2 b.mp3', '', 'http://s/up/2%20b.mp3', 'audio/mp3'],
  ['http://s', '1.MP4', '', 'http://s/1.MP4', 'audio/mp4'],
  ['http://s', '1.flac', 'audio/wav', 'http://s/1.flac', 'audio/wav'],
  ['http://s', '1.flac', 'audio/flac', 'http://s/1.flac', 'audio/mp3'],
])('posts to %s with %s', (upload, fileName, type, url, contentType) => {
  expect(backend(upload, fileName, type)).toMatchObject({ url, headers: { 'Content-Type': contentType } })
})

it('rejects an unknown target or provider', () => {
  const text = { fileName: '1.mp3', blob: new Blob(), upload: 'http://s' }
  expect(() => new AwsStorageProvider().prepareUpload(text)).toThrow('Invalid AWS upload payload')
  expect(() => backend(' ', '1.mp3')).toThrow('expected an upload_url string, got string')
  expect(lookupStorageProvider(' AWS ').name).toBe('aws')
  expect(() => lookupStorageProvider('')).toThrow("Storage provider '(none)' is not supported")
})
