import { resolve } from 'node:path'
import { app } from 'electron'
import { push } from '../bridge/channels.ts'
import type { MainWindow, Notifications, ScribeState } from '../contracts.ts'
import type { HostEnvironment } from '../environment.ts'
import { urlScheme } from '../settings.ts'

const source = 'deep-link:start-recording'
/** Until a recording is reported as running, a double click on its link would start a second one. */
const doubleClickMs = 2000

interface DeepLinks {
  registerUrlScheme(): void
  /** Stores a deep link from the command line until the first page has loaded. */
  takeFromArguments(argv: readonly string[]): void
  handleDeepLink(url: string): void
  /** Sends the last link to a freshly loaded page. */
  deliverPending(): void
}

export function createDeepLinks(options: {
  environment: HostEnvironment
  mainWindow: Pick<MainWindow, 'get' | 'focusMainWindow'>
  scribe: ScribeState
  showNotification: Notifications['showNotification']
  startRecording: (sourceEvent: string) => void
}): DeepLinks {
  const { environment, mainWindow, scribe, showNotification, startRecording } = options
  let pendingDeepLink: string | null = null
  let startedAt = -Infinity

  /** Any site can open a link, so it must not interrupt a recording or restart the native helper during one. */
  function runLinkCommand(url: string): void {
    if (parseDeepLinkCommand(url) !== 'start-recording') return
    if (performance.now() - startedAt < doubleClickMs) return
    if (scribe.recordingRunning) {
      // Otherwise the doctor would believe that the link has started one
      const title = 'A recording is already running'
      const body = 'The link has not started another one. For the next patient, end this recording first.'
      return showNotification({ title, body }, { force: true })
    }
    startedAt = performance.now()
    startRecording(source)
  }

  function deliverDeepLink(url: string): void {
    push(mainWindow.get()?.webContents, 'app:deep-link', { url })
  }

  return {
    registerUrlScheme() {
      const entryScript = environment.argv[1]
      if (!environment.packaged && environment.platform === 'win32' && entryScript)
        app.setAsDefaultProtocolClient(urlScheme, process.execPath, [resolve(entryScript)])
      else app.setAsDefaultProtocolClient(urlScheme)
    },
    takeFromArguments(argv) {
      const url = findDeepLink(argv)
      if (!url) return
      pendingDeepLink = url
      runLinkCommand(url)
    },
    handleDeepLink(url) {
      pendingDeepLink = url
      // First, while the focus is still where the doctor opened the link
      runLinkCommand(url)
      mainWindow.focusMainWindow()
      deliverDeepLink(url)
    },
    deliverPending() {
      if (pendingDeepLink) deliverDeepLink(pendingDeepLink)
    },
  }
}

export function findDeepLink(argv: readonly string[]): string | undefined {
  return argv.find((argument) => argument.startsWith(`${urlScheme}://`))
}

const startCommands = new Set([
  'start',
  'start-recording',
  'start_recording',
  'startrecording',
  'recording.start',
])
const startPaths = new Set(['/start', '/start-recording', '/start_recording'])

export function parseDeepLinkCommand(url: string): 'start-recording' | null {
  if (!URL.canParse(url)) return null
  const { protocol, host, pathname, searchParams } = new URL(url)
  if (protocol !== `${urlScheme}:`) return null
  const command = searchParams.get('command') ?? searchParams.get('action') ?? ''
  const isStart =
    startCommands.has(normalise(command)) ||
    (normalise(host) === 'recording' && startPaths.has(normalise(pathname)))
  return isStart ? 'start-recording' : null
}

const normalise = (text: string) => text.trim().toLowerCase()
