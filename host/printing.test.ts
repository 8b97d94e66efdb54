/*
 * Checks the time limit of printing with a fake Electron window whose page never loads, and the
 * order in which a held quit is resumed.
 */
import { EventEmitter } from 'node:events'
import { expect, it, vi } from 'vitest'
import { registerPrintChannel } from './printing.ts'
import { silentReporting, testChannels } from './testing.ts'

/**
 * Hoisted, because `vi.mock` runs before ordinary constants are initialized.
 */
const { destroy, quit, windows } = vi.hoisted(() => ({
  destroy: vi.fn<() => void>(),
  quit: vi.fn<() => void>(),
  windows: [] as EventEmitter[],
}))
vi.mock('electron', () => ({
  app: { quit },
  BrowserWindow: class extends EventEmitter {
    loadURL = () => new Promise(() => {})
    /**
     * Like Electron's, this emits 'closed' without 'close', so the handler that refuses closing
     * can't stop it.
     */
    destroy = () => {
      destroy()
      this.emit('closed')
    }
    constructor() {
      super()
      windows.push(this)
    }
  },
}))

it('gives up on a page that never finishes loading, and only then closes its window and repeats a quit', async () => {
  const { channels, say } = testChannels({ isDestroyed: () => true })
  const reportError = vi.fn<() => void>()
  const reporting = { ...silentReporting, reportError }
  registerPrintChannel(channels, { webServer: { serveOnce: () => null }, reporting, timeLimitMs: 20 })
  const printing = say('print:htmlToPdf', '<img src="https://silent.test">')
  // A quit, which the page may hold up until it has the PDF
  const preventDefault = vi.fn<() => void>()
  // The window exists already, since the handler creates it before its first await.
  windows[0]!.emit('close', { preventDefault })
  expect([preventDefault, destroy, quit].map(({ mock }) => mock.calls.length)).toEqual([1, 0, 0])
  await expect(printing).rejects.toThrow('Printing did not finish')
  // The quit is repeated only because the page counts as destroyed.
  expect([destroy, quit, reportError].map(({ mock }) => mock.calls.length)).toEqual([1, 1, 1])
})
