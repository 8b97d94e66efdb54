import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import type { ServicesServer } from '@services/server.ts'
import { connectStandIns } from '@/core/stand-ins.testing'
import { useAppStore } from '@/core/store'
import { configureSDK, scribeService } from '@/features/recording/engine'
import { getPrintHeaderFooter, LetterheadError } from './letterhead'

let services: ServicesServer

beforeEach(async () => {
  services = await connectStandIns()
  configureSDK()
  // canLoad decides by `decode`, so this makes a URL with "/missing" count as broken and lets
  // others, data URLs included, pass.
  HTMLImageElement.prototype.decode = vi.fn(async function (this: HTMLImageElement) {
    if (this.src.includes('/missing')) throw new Error('Not an image')
  })
})

// Unlike 404, which means that nothing is set up, a 503 leaves the letterhead unknown and must
// reject.
it.each([
  ['the print settings', { path: '/config/', status: 503 }],
  ["the doctor's profile", { path: '/doctorprofile/', status: 503 }],
])('uses no other letterhead when %s cannot be read', async (_, fault) => {
  services.fail(fault)
  await expect(getPrintHeaderFooter('s1')).rejects.toThrow(LetterheadError)
})

it("uses the profile's for a doctor without print settings, and holds the image itself", async () => {
  services.fail({ path: '/config/', status: 404 })
  // The browser refuses a cached copy without CORS headers
  services.fail({ path: '/print-header', drop: true, times: 1 })
  // Only the first download is dropped, so the data URL has to come from the second fetch, with
  // `reload`.
  const letterhead = await getPrintHeaderFooter('s1')
  expect([letterhead.headerImage, letterhead.lacksImage]).toEqual([
    expect.stringMatching(/^data:image/),
    false,
  ])
})

it('uses that of the clinic in which the patient was seen', async () => {
  services.fail({ path: '/config/', status: 404 })
  // Both templates share one image, so only the height tells which was chosen.
  const templates_v2 = ['', 'lake-view'].map((clinicId) => {
    const header_img = `${services.url}/content/print-header.png`
    return { type: 'PRINT', clinicId, header_img, header_height: clinicId ? '4cm' : '2cm' }
  })
  services.fail({
    path: '/doctorprofile/',
    status: 200,
    body: { profile: { professional: { templates_v2 } } },
  })
  useAppStore.getState().setSessionV2Content('s1', { additional_data: { clinic_id: 'lake-view' } })
  expect((await getPrintHeaderFooter('s1')).headerHeight).toBe('4cm')
})

it('holds a large scan itself, too, with the pixels that the page shows', async () => {
  const header = { type: 'image', url: `${services.url}/content/scan`, height: 2, width: 9 }
  services.fail({ path: '/config/', status: 200, body: { data: { header } } })
  // 1,100,000 bytes exceed the limit of 1,000,000, so the scan is shrunk before it is embedded.
  services.fail({ path: '/content/scan?t=', status: 200, body: 'x'.repeat(1_100_000) })
  vi.stubGlobal('createImageBitmap', async () => ({ width: 4960, height: 1000, close() {} }))
  const canvas = HTMLCanvasElement.prototype
  const context = { fillRect() {}, drawImage() {} } as unknown as CanvasRenderingContext2D
  const mocks = [
    vi.spyOn(canvas, 'getContext').mockReturnValue(context),
    vi.spyOn(canvas, 'toDataURL').mockImplementation(function (this: HTMLCanvasElement) {
      // Puts the canvas size into the result, where 4960 x 1000 must arrive halved, as 2480 x 500.
      return `data:image/jpeg,${this.width}x${this.height}`
    }),
  ]
  onTestFinished(() => {
    vi.unstubAllGlobals()
    for (const mock of mocks) mock.mockRestore()
  })
  expect((await getPrintHeaderFooter('s1')).headerImage).toBe('data:image/jpeg,2480x500')
})

it('downloads an image again that another computer has replaced', async () => {
  const save = (bytes: string) =>
    scribeService.updateConfig({
      request_type: 'user',
      data: {
        header: { type: 'image', data: btoa(bytes), content_type: 'image/png', height: 30, width: 210 },
      },
    })
  const clock = vi.spyOn(Date, 'now')
  onTestFinished(() => clock.mockRestore())
  const printed = async () => (await getPrintHeaderFooter('s1')).headerImage
  await save('Old')
  const before = await printed()
  // The argument is evaluated first, so the clock then stands a minute ahead; time alone must not
  // change the image.
  clock.mockReturnValue(Date.now() + 60_000)
  expect(await printed()).toBe(before)
  await save('New number')
  expect(await printed()).not.toBe(before)
})

it('leaves out an image that cannot be loaded', async () => {
  const header = { type: 'image', url: `${services.url}/content/missing`, height: 2, width: 9 }
  services.fail({ path: '/config/', status: 200, body: { data: { header } } })
  const { headerImage, headerHeight, lacksImage } = await getPrintHeaderFooter('s1')
  // The height outlives its image, and 2 without a unit becomes "2cm".
  expect([headerImage, headerHeight, lacksImage]).toEqual([undefined, '2cm', true])
})
