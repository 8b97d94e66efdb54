/*
 * Answers the page's requests that need the operating system. Picked files are read whole and
 * returned with their bytes and base name, so the page needs no access to the path. On Windows a
 * copy is read back and tried again until the text is there.
 */
import { readFile } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import { clipboard, dialog } from 'electron'
import { retry } from '../../common/retry.ts'
import { withWindowsLines } from '../../common/windows-lines.ts'
import type { HostChannels } from '../bridge/channels.ts'
import type { PickedFile } from '../bridge/contract.ts'
import type { MainWindow, Notifications } from '../contracts.ts'
import type { Platform } from '../environment.ts'
import { openInBrowser } from '../window/own-pages.ts'

const filters = {
  audio: { name: 'Audio Files', extensions: ['mp3', 'mp4', 'm4a', 'wav'] },
  document: { name: 'Documents', extensions: ['pdf', 'jpg', 'jpeg', 'png'] },
}

/**
 * Keys are in lower case and include the dot, to match the lookup in `openFile`: `Scan.PDF` gives
 * `.pdf`, and so `application/pdf`.
 */
const fileTypes: Record<string, string> = {
  '.pdf': 'application/pdf',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.png': 'image/png',
  '.mp3': 'audio/mpeg',
  '.mp4': 'audio/mp4',
  '.m4a': 'audio/m4a',
  '.wav': 'audio/wav',
}

/** Channels for the file dialog, the clipboard, the system browser and the application's version. */
export function registerSystemChannels(options: {
  channels: HostChannels
  mainWindow: Pick<MainWindow, 'get'>
  notifications: Pick<Notifications, 'showNotification'>
  version: string
  platform: Platform
}): void {
  const { channels, mainWindow, notifications, version, platform } = options

  channels.handle('dialog:open-file', async (_page, wanted) => {
    // The dialog belongs to the main window. Without one the page gets null, the same answer as
    // for a cancelled dialog.
    const window = mainWindow.get()
    if (!window) return null
    const { canceled, filePaths } = await dialog.showOpenDialog(window, {
      filters: [wanted?.type === 'audio' ? filters.audio : filters.document],
      properties: wanted?.multiple ? ['openFile', 'multiSelections'] : ['openFile'],
    })
    // The results keep the order of the chosen paths. One file that can't be read rejects the
    // whole request.
    return canceled || !filePaths.length ? null : Promise.all(filePaths.map(openFile))
  })

  // While another program holds Windows' clipboard, `write` does nothing, without an error. macOS may ask before a read
  channels.handle('clipboard:write', async (_page, content) => {
    const { html } = content ?? {}
    // A missing `content` or a text that isn't a string ends the call without a write. An empty
    // string is still written.
    if (typeof content?.text !== 'string') return
    const text = platform === 'win32' ? withWindowsLines(content.text) : content.text
    const write = async () => {
      clipboard.write(html ? { text, html } : { text })
      // Compared without blanks, so `5 mg\r\n` and `5 mg\n` both count as `5mg`.
      if (platform === 'win32' && withoutBlanks(clipboard.readText()) !== withoutBlanks(text))
        throw new Error('The clipboard is held by another program')
    }
    await retry(write, { attempts: 10, delayMs: 100 }).catch((error: unknown) => {
      // The page's message can't be seen in the program to paste into
      notifications.showNotification({
        title: 'Nothing was copied',
        body: 'What you copied before would be pasted. Please copy again.',
      })
      // Thrown again so that the page's call rejects too, beside the notification.
      throw error
    })
  })

  channels.handle('system:openExternal', (_page, url) => openInBrowser(url))
  channels.answerSync('app:getVersionSync', () => version)
}

/** The system may change line breaks. */
const withoutBlanks = (text: string) => text.replaceAll(/\s/g, '')

async function openFile(path: string): Promise<PickedFile> {
  const data = await readFile(path)
  const type = fileTypes[extname(path).toLowerCase()] ?? 'application/octet-stream'
  return { name: basename(path), type, size: data.byteLength, data }
}
