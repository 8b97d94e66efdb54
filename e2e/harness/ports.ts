import { randomInt } from 'node:crypto'
import { createServer } from 'node:net'

const portsByFolder = new Map<string, { webServerPort: number; signInCallbackPort: number }>()

/** A restart keeps its ports: the page's storage belongs to its origin, and the sign-in client to its callback. */
export async function portsOf(userData: string) {
  const ports = portsByFolder.get(userData) ?? {
    webServerPort: await freePort(),
    signInCallbackPort: await freePort(),
  }
  portsByFolder.set(userData, ports)
  return ports
}

/** Picks a port below the ephemeral range, so that nothing else takes it before the app does. */
async function freePort(): Promise<number> {
  const port = randomInt(10_000, 30_000)
  const server = createServer()
  const isFree = await new Promise<boolean>((resolve) => {
    server.once('error', () => resolve(false))
    server.listen(port, '127.0.0.1', () => server.close(() => resolve(true)))
  })
  return isFree ? port : freePort()
}
