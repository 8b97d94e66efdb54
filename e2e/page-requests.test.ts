import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import type { IncomingHttpHeaders } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { createCertificate } from '@services/certificate.ts'
import { startServices } from '@services/server.ts'
import type { Service } from '@services/service.ts'
import { startProgram } from './harness/program.ts'
import { signedInFolder } from './harness/signed-in.ts'

it('lets the application read a host of the maker that allows no other origin', async () => {
  const seen: IncomingHttpHeaders[] = []
  const closed: Service = {
    name: 'closed',
    raw(request, response) {
      seen.push(request.headers)
      response.end(`${request.method} answered`)
      return true
    },
  }
  const appFolder = mkdtempSync(join(tmpdir(), 'nalvoscribe-page-'))
  const pages = join(appFolder, 'external/nalvoscribe-web/out')
  mkdirSync(pages, { recursive: true })
  writeFileSync(join(pages, 'index.html'), '<!doctype html><title>Test</title>')
  const certificate = await createCertificate()
  writeFileSync(join(appFolder, 'certificate.pem'), certificate.cert)
  const services = await startServices({ services: [closed], port: 0, tls: { ...certificate, port: 0 } })
  const userData = signedInFolder()
  const program = await startProgram({
    userData,
    services,
    settings: { appFolder },
    env: { NODE_EXTRA_CA_CERTS: join(appFolder, 'certificate.pem') },
  })
  try {
    const page = await program.page((url) => url.startsWith('http://127.0.0.1'))
    const answer = await page.evaluate(async (url) => {
      const response = await fetch(url, {
        method: 'PUT',
        headers: { 'x-timezone': 'Asia/Kolkata', 'x-pt-id': '7' },
        body: 'text',
      })
      return response.text()
    }, `${services.tlsUrl}/notes`)
    expect(answer).toBe('PUT answered')
    expect(seen).toHaveLength(1)
    expect(seen[0]).toMatchObject({
      auth: 'access',
      'app-version': expect.stringMatching(/^\d/) as string,
      'x-timezone': 'Asia/Kolkata',
      'x-pt-id': '7',
      'content-length': '4',
    })
  } finally {
    await program.stop()
    await services.close()
    for (const folder of [userData, appFolder])
      rmSync(folder, { recursive: true, force: true, maxRetries: 3 })
  }
})
