/**
 * Setup file of the unit tests. Development builds default to the ports of `npm start`, so a request that a test
 * forgot to stub would read and change the data of a running application. Such a connection is refused here.
 */
import { Socket } from 'node:net'
import { expect } from 'vitest'

/** The stand-in services (HTTP and HTTPS), and the host's web server. */
const devPorts = new Set([4810, 4811, 3876])

// oxlint-disable-next-line typescript/unbound-method -- it is applied to the socket below
const connect = Socket.prototype.connect

Socket.prototype.connect = function (this: Socket, ...args: unknown[]) {
  // net.connect() passes its normalised arguments as one array
  const [target] = args.flat()
  const port = Number(typeof target === 'object' ? (target as { port?: unknown }).port : target)
  if (!devPorts.has(port)) return Reflect.apply(connect, this, args) as Socket

  const { testPath, currentTestName } = expect.getState()
  const error = new Error(
    `Unit tests must not connect to port ${port}. Stub the request, or start the services on port 0 ` +
      `(${testPath}: ${currentTestName}).`,
  )
  // Like a real connection, it buffers writes and fails asynchronously
  Object.assign(this, { connecting: true })
  setImmediate(() => this.destroy(error))
  return this
}
