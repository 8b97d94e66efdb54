// Starts a host outside Electron: node --import tsx dev/shell/launch.mjs out/host/main.js [arguments of the host]
import Module, { register } from 'node:module'
import { resolve } from 'node:path'
import { pathToFileURL } from 'node:url'

register('./resolve.mjs', import.meta.url)
const electron = await import('./electron.ts')

// Packages that use require() bypass the import hook
const load = Module._load
Module._load = function (name, ...rest) {
  return name === 'electron' || name === 'electron/main' ? electron.default : load.call(this, name, ...rest)
}
Object.defineProperty(process, 'versions', { value: { ...process.versions, electron: '41.7.1' } })
const { resourcesFolder } = await import('./app.ts')
if (resourcesFolder) process.resourcesPath = resourcesFolder

const [, , main, ...hostArguments] = process.argv
process.argv.splice(1, 2, resolve(main))
process.argv.splice(2, Infinity, ...hostArguments)
const { desk } = await import('./desk.ts')
const { openOutside } = await import('./outside-browser.ts')
const { serveTest } = await import('./remote.ts')
desk.openOutside = openOutside
serveTest()
let asked = false
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'])
  process.on(signal, () => {
    // The first signal requests a normal quit; the second one forces it
    if (asked) process.exit(1)
    asked = true
    electron.app.quit()
  })
await import(pathToFileURL(resolve(main)).href)
const link = process.env.SHELL_OPEN_URL
if (link) electron.app.emit('open-url', { preventDefault() {} }, link)
await electron.app.start()
