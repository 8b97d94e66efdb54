/*
 * Checks what the platform offers with and without the host's WhatsApp bridge, and how its hooks
 * fail outside the provider.
 */
import { render } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'

// The platform reads `window` while its modules load, so each test imports them afresh, after
// setting up `window`.
beforeEach(() => vi.resetModules())
afterEach(() => {
  delete window.whatsappApi
  delete window.systemApi
})

it.each([
  [false, 14, 'No WhatsApp'],
  [true, 15, 'Send by WhatsApp'],
])('offers WhatsApp only when the host provides it: %s', async (lent, count, shown) => {
  // An empty object is enough, because only its existence is tested.
  if (lent) window.whatsappApi = {}
  window.systemApi = { appVersion: '' }
  const { Capability, DesktopOnly, WebOnly, getAppVersion, getFlavour, getPlatform, useCapabilities } =
    await import('./index')
  const { PlatformProvider } = await import('./react')
  const Count = () => useCapabilities().list().length
  const { container } = render(
    <PlatformProvider>
      <Count />,
      <Capability id="whatsapp-linked-device" fallback="No WhatsApp">
        Send by WhatsApp
      </Capability>
      <WebOnly>,web</WebOnly>
      <DesktopOnly>,desktop</DesktopOnly>
    </PlatformProvider>,
  )
  // With the bridge this is "15,Send by WhatsApp,desktop": `WebOnly` adds nothing.
  expect(container.textContent).toBe(`${count},${shown},desktop`)
  expect('whatsapp' in getPlatform()).toBe(lent)
  expect([getAppVersion(), getFlavour()]).toEqual(['', 'nalvoscribe-desktop-windows'])
})

it('throws a clear error outside the provider', async () => {
  // React logs errors thrown while rendering; this keeps the expected one out of the test output.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { useHost, getHost } = await import('./index')
  const Outside = () => useHost()
  expect(() => render(<Outside />)).toThrow('usePlatformContext must be used within a <PlatformProvider>')
  expect(getHost()).toBe('desktop')
})
