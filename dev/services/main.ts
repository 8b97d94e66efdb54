// Stand-ins for the back-end services that the app calls, for development and tests.
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { services } from './all.ts'
import { certificateFile, createCertificate } from './certificate.ts'
import { startServices } from './server.ts'

const certificate = await createCertificate()
mkdirSync(dirname(certificateFile), { recursive: true })
// Only the certificate is written, for clients to trust. The private key stays in memory.
writeFileSync(certificateFile, certificate.cert)
const server = await startServices({ services: services(), tls: { ...certificate, port: 4811 } })
console.log(`[services] listening on ${server.url} and ${server.tlsUrl}`)
// The process exits once the server has closed. Since each handler runs once, repeating the same
// signal ends the process at once, by Node's default.
for (const signal of ['SIGINT', 'SIGTERM'] as const)
  process.once(signal, () => void server.close().then(() => process.exit(0)))
