// npm start: sets up what is missing, builds what is stale, starts the stand-in services and the program.
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { prepare } from './prepare.mjs'

const root = fileURLToPath(new URL('..', import.meta.url))
await prepare()
const { chooseRuntime } = await import('./runtime.ts')
const { hasMicrophone, requireSystemTools } = await import('./system-tools.ts')

const runtime = chooseRuntime(root)
console.log(runtime.announcement)
const env = { ...process.env, NODE_EXTRA_CA_CERTS: 'out/services/certificate.pem' }
// Some editors set it in their terminals, and Electron would then run as plain Node
delete env.ELECTRON_RUN_AS_NODE
const needsSpeech = runtime.kind === 'shell' && !hasMicrophone() && !env.SHELL_MICROPHONE
if (runtime.kind === 'shell') requireSystemTools(['chromium', 'fonts', ...(needsSpeech ? ['speech'] : [])])

const { build } = await import('./build.mjs')
await build()

const services = spawn(process.execPath, ['--import', 'tsx', 'dev/services/main.ts'], {
  cwd: root,
  stdio: ['ignore', 'pipe', 'inherit'],
  // In their own process group, so that on Ctrl-C the services keep running until the app has sent its last audio
  detached: true,
  windowsHide: true,
})
process.once('exit', () => services.kill())
await new Promise((ready, failed) => {
  services.stdout.on('data', (text) => {
    process.stdout.write(text)
    if (String(text).includes('listening')) ready()
  })
  services.once('exit', (code) => failed(new Error(`The services ended with status ${code}`)))
})

if (needsSpeech) {
  console.log('There is no sound device: a spoken sample consultation stands in for the microphone.')
  const { writeSpeech } = await import('./speech.ts')
  env.SHELL_MICROPHONE = join(root, 'out/speech.wav')
  writeSpeech(env.SHELL_MICROPHONE)
}
const [program, ...args] = runtime.command
const host = spawn(program, [...args, ...process.argv.slice(2)], { cwd: root, stdio: 'inherit', env })
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'])
  process.on(signal, () => {
    // Ctrl-C reaches the app directly; forward signals that were sent only to this process
    if (signal !== 'SIGINT') host.kill(signal)
  })
host.once('exit', (code, signal) => {
  if (signal) console.error(`The program ended with ${signal}.`)
  process.exit(code ?? 1)
})
