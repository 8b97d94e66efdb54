import { createHash } from 'node:crypto'
import type { Service } from '../service.ts'

/** A fake installer, so that an update never replaces the running app. */
const installer = Buffer.from(`#!/bin/sh\n# ${'An installer of the sample version. '.repeat(3000)}\nexit 0\n`)
const sha512 = createHash('sha512').update(installer).digest('base64')

/** The update feed. It always offers a newer version than the client's. */
export function updates(version = '99.0.0'): Service {
  const files = ['exe', 'zip', 'AppImage'].map((ending) => `NalvoScribe-${version}.${ending}`)
  const announcement = [
    `version: ${version}`,
    'files:',
    ...files.flatMap((url) => [`  - url: ${url}`, `    sha512: ${sha512}`, `    size: ${installer.length}`]),
    `path: ${files[0]}`,
    `sha512: ${sha512}`,
    "releaseDate: '2026-01-05T09:00:00.000Z'",
  ].join('\n')
  return {
    name: 'updates',
    routes: [
      {
        method: 'GET',
        path: '/nalvoscribe/:channel/:file',
        answer({ params }) {
          const file = params['file'] ?? ''
          if (/^latest(-mac|-linux)?\.yml$/.test(file)) return { body: announcement }
          return files.includes(file) ? { body: installer } : { status: 404 }
        },
      },
    ],
  }
}
