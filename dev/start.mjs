// npm start: sets up what is missing, builds what is stale, starts the stand-in services and the program.
import { spawn } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { hasMicrophone, prepare } from './prepare.mjs'

const root = fileURLToPath(new URL('..', import.meta.url))
prepare()
const { build } = await import('./build.mjs')
await build()

const start = (args, options = {}) =>
  spawn(process.execPath, ['--import', 'tsx', ...args], { cwd: root, stdio: 'inherit', ...options })

// In a group of their own: on Ctrl-C the services stay until the program has sent its last audio
const services = start(['dev/services/main.ts'], { detached: true, stdio: ['ignore', 'pipe', 'inherit'] })
const endServices = () => services.kill()
process.once('exit', endServices)
await new Promise((ready, failed) => {
  services.stdout.on('data', (text) => {
    process.stdout.write(text)
    if (String(text).includes('listening')) ready()
  })
  services.once('exit', (code) => failed(new Error(`The services ended with status ${code}`)))
})

if (!process.env.DISPLAY && process.platform === 'linux')
  console.log('There is no display, so the window is not shown. Start this where DISPLAY is set to see it.')
const env = { ...process.env, NODE_EXTRA_CA_CERTS: 'out/services/certificate.pem' }
if (!hasMicrophone() && !env.SHELL_MICROPHONE) {
  console.log('There is no sound device: a spoken sample consultation stands in for the microphone.')
  const { tsImport } = await import('tsx/esm/api')
  const { writeSpeech } = await tsImport('./speech.ts', import.meta.url)
  env.SHELL_MICROPHONE = `${root}/out/speech.wav`
  writeSpeech(env.SHELL_MICROPHONE)
}
const host = start(['dev/shell/launch.mjs', 'out/host/main.js', ...process.argv.slice(2)], {
  env,
})
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'])
  process.on(signal, () => {
    // Ctrl-C reaches the program by itself; a signal that was sent to this process alone is passed on
    if (signal !== 'SIGINT') host.kill(signal)
  })
host.once('exit', (code) => process.exit(code ?? 0))
