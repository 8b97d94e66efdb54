import { readFileSync } from 'node:fs'
import { build } from './build.mjs'

export const limitKilobytes = 850

/** Builds the application, and returns the scripts that web/first-screen.ts reports for its first screen. */
export async function firstScreenScripts() {
  await build()
  const chunks = JSON.parse(readFileSync(new URL('../out/first-screen.json', import.meta.url), 'utf8'))
  return { chunks, kilobytes: chunks.reduce((sum, chunk) => sum + chunk.bytes, 0) / 1024 }
}
