import { randomInt } from 'node:crypto'
import { createServer } from 'node:net'

/** Picks a port below the ephemeral range, so that nothing else takes it before the app does. */
export async function freePort(): Promise<number> {
  const port = randomInt(10_000, 30_000)
  const server = createServer()
  const isFree = await new Promise<boolean>((resolve) => {
    server.once('error', () => resolve(false))
    server.listen(port, '127.0.0.1', () => server.close(() => resolve(true)))
  })
  return isFree ? port : freePort()
}
