import { expect, it, vi } from 'vitest'
import { registerPrintChannel } from './printing.ts'
import { silentReporting, testChannels } from './testing.ts'

const destroy = vi.hoisted(() => vi.fn<() => void>())
vi.mock('electron', () => ({
  BrowserWindow: class {
    loadURL = () => new Promise(() => {})
    destroy = destroy
  },
}))

it('gives up on a page that never finishes loading, and closes its window', async () => {
  const { channels, say } = testChannels()
  const reportError = vi.fn<() => void>()
  const reporting = { ...silentReporting, reportError }
  registerPrintChannel(channels, { webServer: { serveOnce: () => null }, reporting, timeLimitMs: 20 })
  await expect(say('print:htmlToPdf', '<img src="https://silent.test">')).rejects.toThrow(
    'Printing did not finish',
  )
  expect(destroy).toHaveBeenCalledOnce()
  expect(reportError).toHaveBeenCalledOnce()
})
