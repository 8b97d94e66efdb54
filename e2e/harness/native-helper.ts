/** A scripted native helper that the app finds, starts and talks to, controlled by the test. */
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { createServer, type AddressInfo, type Socket } from 'node:net'
import { dirname, join, resolve } from 'node:path'
import { createInterface } from 'node:readline'
import type { BridgeMessage } from '../../host/native/messages.ts'

const executables = {
  darwin: 'mac/build/Release/NalvoCareDesktopHelper.app/Contents/MacOS/NalvoCareDesktopHelper',
  win32:
    'windows/NalvoBriskoHelper/NalvoBriskoHelper/bin/Debug/net10.0-windows/win-x64/NalvoBriskoHelper.exe',
} as const

type Order =
  | { event: string; payload?: unknown }
  | { request: string; payload?: unknown }
  | { chunk: { withRow: boolean } }
  | { text: string }
  | { exit: number }

export interface ScriptedHelper {
  /** Environment variables to start the app with. */
  env: Record<string, string>
  /** The arguments of each start, in order. */
  starts: string[][]
  /** The messages that the app has sent to any helper process. */
  received: BridgeMessage[]
  /** Sends a command to the running helper. */
  tell(order: Order): void
  close(): Promise<void>
}

export async function installScriptedHelper(
  appFolder: string,
  platform: keyof typeof executables,
): Promise<ScriptedHelper> {
  const executable = join(appFolder, executables[platform])
  mkdirSync(dirname(executable), { recursive: true })
  writeFileSync(
    executable,
    `#!/bin/sh\nexec '${process.execPath}' '${resolve('dev/native-helper.mjs')}' "$@"\n`,
  )
  chmodSync(executable, 0o755)

  const starts: string[][] = []
  const received: BridgeMessage[] = []
  let running: Socket | null = null
  const server = createServer((socket) => {
    running = socket
    socket.on('error', () => {})
    createInterface(socket).on('line', (line) => {
      const report = JSON.parse(line) as { started?: string[]; received?: BridgeMessage }
      if (report.started) starts.push(report.started)
      if (report.received) received.push(report.received)
    })
  })
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  return {
    env: { NATIVE_HELPER_CONTROL: String((server.address() as AddressInfo).port) },
    starts,
    received,
    tell: (order) => void running?.write(`${JSON.stringify(order)}\n`),
    close: () =>
      new Promise((closed) => {
        running?.destroy()
        server.close(() => closed())
      }),
  }
}
