/** The preload script: runs in an isolated context before every page, and exposes the host's services to it. */
import { contextBridge, ipcRenderer } from 'electron'
import { pageKeyHeader, readBridgeArguments, requestIdHeader } from './arguments.ts'
import { createBridgeObjects } from './objects.ts'
import { injectAppVersionHeader } from './request-headers.ts'

const settings = readBridgeArguments(process.argv)
const objects = createBridgeObjects(ipcRenderer, settings)
for (const [name, members] of Object.entries(objects)) contextBridge.exposeInMainWorld(name, members)
window.addEventListener('online', () => ipcRenderer.send('connectivity:renderer-online'))
injectAppVersionHeader({
  version: objects.systemApi.appVersion,
  domain: settings.makerDomain,
  pageKey: [pageKeyHeader, settings.pageKey],
  requestIdHeader,
})
