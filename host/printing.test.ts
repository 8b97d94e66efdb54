import { expect, it, vi } from 'vitest'
import { registerPrintChannel } from './printing.ts'
import { silentReporting, testChannels } from './testing.ts'

const destroy = vi.hoisted(() => vi.fn<() => void>())
const on = vi.hoisted(() => vi.fn<(name: string, listener: (event: object) => void) => void>())
vi.mock('electron', () => ({
  BrowserWindow: class {
    loadURL = () => new Promise(() => {})
    destroy = destroy
    on = on
  },
}))

it('gives up on a page that never finishes loading, and only then closes its window', async () => {
  const { channels, say } = testChannels()
  const reportError = vi.fn<() => void>()
  const reporting = { ...silentReporting, reportError }
  registerPrintChannel(channels, { webServer: { serveOnce: () => null }, reporting, timeLimitMs: 20 })
  await expect(say('print:htmlToPdf', '<img src="https://silent.test">')).rejects.toThrow(
    'Printing did not finish',
  )
  expect(destroy).toHaveBeenCalledOnce()
  expect(reportError).toHaveBeenCalledOnce()

  // A quit, which the page may hold up until it has the PDF
  const preventDefault = vi.fn<() => void>()
  for (const [name, listener] of on.mock.calls) if (name === 'close') listener({ preventDefault })
  expect(preventDefault).toHaveBeenCalledOnce()
})
