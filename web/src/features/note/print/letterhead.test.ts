import { beforeEach, expect, it, vi } from 'vitest'
import type { ServicesServer } from '@services/server.ts'
import { connectStandIns } from '@/core/stand-ins.testing'
import { configureSDK } from '@/features/recording/engine'
import { getPrintHeaderFooter, LetterheadError } from './letterhead'

let services: ServicesServer
const ownHeader = { data: { header: { type: 'image', url: 'https://own.test/header', height: 2, width: 9 } } }

beforeEach(async () => {
  services = await connectStandIns()
  configureSDK()
  HTMLImageElement.prototype.decode = vi.fn(async function (this: HTMLImageElement) {
    if (this.src.startsWith('https://own.test/')) throw new Error('Not an image')
  })
})

it.each([
  ['the print settings', { path: '/config/', status: 503 }],
  ["the doctor's profile", { path: '/doctorprofile/', status: 503 }],
])('uses no other letterhead when %s cannot be read', async (_, fault) => {
  services.fail(fault)
  await expect(getPrintHeaderFooter()).rejects.toThrow(LetterheadError)
})

it("uses the profile's for a doctor without print settings", async () => {
  services.fail({ path: '/config/', status: 404 })
  const letterhead = await getPrintHeaderFooter()
  expect([letterhead.headerImage, letterhead.lacksImage]).toEqual([
    expect.stringContaining('/print-header'),
    false,
  ])
})

it('leaves out an image that cannot be loaded', async () => {
  services.fail({ path: '/config/', status: 200, body: ownHeader })
  const { headerImage, headerHeight, lacksImage } = await getPrintHeaderFooter()
  expect([headerImage, headerHeight, lacksImage]).toEqual([undefined, '2cm', true])
})
