import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import type { Route, Service } from '../service.ts'

/** Line endings are normalised, because the web application's settings hold the digests of these files. */
const abhaFile = (name: string) =>
  readFileSync(`${import.meta.dirname}/${name}`, 'utf8').replaceAll('\r\n', '\n')

export const abhaDigest = (name: string) =>
  `sha384-${createHash('sha384').update(abhaFile(name)).digest('base64')}`

const serve = (name: string, type: string): Route => ({
  method: 'GET',
  path: `/abha-sdk/:version/${name}`,
  answer: () => ({ headers: { 'content-type': `${type}; charset=utf-8` }, body: abhaFile(name) }),
})

/** The CDN of the ABHA enrolment SDK, with a small form in place of the real enrolment. */
export const abhaSdk = (): Service => ({
  name: 'abha-sdk',
  crossOrigin: 'any',
  routes: [serve('abha.js', 'text/javascript'), serve('abha.css', 'text/css')],
})
