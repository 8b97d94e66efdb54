// A stand-in for the native helper. It speaks length-prefixed JSON on stdio, stores the overlay's preferences, and
// takes commands from a test on the port in NATIVE_HELPER_CONTROL.
// Commands and reports are JSON lines: {event, payload} and {request, payload} are sent to the host, {chunk} records a
// chunk, {text} writes stray text, and {exit} exits with that code. {started} and {received} are reported back.
import { randomUUID } from 'node:crypto'
import { connect } from 'node:net'
import { createInterface } from 'node:readline'

/** Given on macOS only. */
const storeFolder = process.argv.find((argument) => argument.startsWith('--localstore='))?.split('=')[1]

const preferences = {
  'overlay.notificationPrefs': {
    joinVideoConferencingAndStartTranscribing: true,
    meetingIsBeingRecorded: true,
    meetingIsSummarized: true,
  },
  'overlay.shortcut': { enabled: true, shortcut: storeFolder ? 'Ctrl + S' : 'Alt + S' },
}

function send(content) {
  const body = Buffer.from(JSON.stringify({ v: 1, id: randomUUID(), ts: Date.now(), ...content }))
  const length = Buffer.alloc(4)
  length.writeUInt32BE(body.length)
  process.stdout.write(Buffer.concat([length, body]))
}

let recorder = null
if (storeFolder) {
  const { tsImport } = await import('tsx/esm/api')
  const { createNativeRecorder } = await tsImport('./native-recorder.ts', import.meta.url)
  recorder = createNativeRecorder(storeFolder, (name, payload) => send({ kind: 'event', name, payload }))
}

function answer({ id: replyTo, name, payload }) {
  if (recorder?.requests[name]) {
    try {
      send({ kind: 'response', replyTo, ok: true, payload: recorder.requests[name](payload) })
    } catch ({ code, message }) {
      send({ kind: 'response', replyTo, ok: false, error: { code, message } })
    }
    return
  }
  const [, preference, verb] = /^(overlay\.\w+)\.(get|update)$/.exec(name) ?? []
  if (!(preference in preferences)) {
    const error = { code: 'UNKNOWN_REQUEST', message: `Unknown request: ${name}` }
    send({ kind: 'response', replyTo, ok: false, error })
    return
  }
  if (verb === 'update') preferences[preference] = payload
  send({ kind: 'response', replyTo, ok: true, payload: preferences[preference] })
}

let inbound = Buffer.alloc(0)
process.stdin.on('data', (chunk) => {
  inbound = Buffer.concat([inbound, chunk])
  while (inbound.length >= 4 && inbound.length >= 4 + inbound.readUInt32BE()) {
    const end = 4 + inbound.readUInt32BE()
    const message = JSON.parse(inbound.subarray(4, end).toString())
    inbound = inbound.subarray(end)
    report({ received: message })
    if (message.kind === 'ping') send({ kind: 'pong' })
    if (message.kind === 'request') answer(message)
  }
})
// The host is gone, or has another helper now
process.stdin.on('end', () => process.exit(0))

const port = Number(process.env.NATIVE_HELPER_CONTROL)
const control = port ? connect(port, '127.0.0.1') : null
const report = (line) => control?.write(`${JSON.stringify(line)}\n`)
control?.on('error', () => process.exit(0))
if (control)
  createInterface(control).on('line', (line) => {
    const { event, request, payload, chunk, text, exit } = JSON.parse(line)
    if (event) send({ kind: 'event', name: event, payload })
    if (request) send({ kind: 'request', name: request, payload })
    if (chunk) recorder.writeChunk(chunk)
    if (text) process.stdout.write(text)
    if (exit !== undefined) process.exit(exit)
  })
report({ started: process.argv.slice(2), pid: process.pid })
