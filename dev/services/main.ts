// The maker's back-end services, as far as the program calls them, for development and tests.
import { services } from './all.ts'
import { startServices } from './server.ts'

const server = await startServices({ services: services() })
console.log(`[services] listening on ${server.url}`)
for (const signal of ['SIGINT', 'SIGTERM'] as const)
  process.once(signal, () => void server.close().then(() => process.exit(0)))
