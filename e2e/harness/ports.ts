import { freePort } from '../../dev/free-port.ts'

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
