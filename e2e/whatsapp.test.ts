/*
 * Starts the real program on a user data folder that outlives a restart, and drives the page's
 * whatsappApi from pairing to the end of the link. It is one long test because its steps build on
 * each other: the second start needs the pairing of the first, and the sends need the connection
 * that the step before has restored. The restart replaces both program and page, so the helpers
 * take the page as an argument.
 */
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import type { BridgeObjects } from '../host/bridge/contract.ts'
import { applicationPage } from './harness/consultation.ts'
import { startProgram, startTestServices } from './harness/program.ts'
import { signedInFolder } from './harness/signed-in.ts'
import { until } from './harness/until.ts'

declare const whatsappApi: BridgeObjects['whatsappApi']

/**
 * The inner function runs in the page and can't see the test's variables, so the number is handed
 * over as an argument.
 */
const send = (page: Page, phoneNumber: string) =>
  page.evaluate(
    (number) =>
      whatsappApi.sendDocument({
        phoneNumber: number,
        pdfBuffer: new TextEncoder().encode('%PDF'),
        fileName: 'note.pdf',
      }),
    phoneNumber,
  )
const status = (page: Page) => page.evaluate(async () => (await whatsappApi.getStatus()).status)

it('links the doctor’s phone, keeps the link between starts, and sends from it', async () => {
  const userData = signedInFolder()
  const services = await startTestServices([])
  const start = async () => {
    const program = await startProgram({ userData, services, env: { SHELL_WHATSAPP: '1' } })
    const page = await applicationPage(program)
    await until('the bridge', () => page.evaluate(() => typeof whatsappApi === 'object'))
    return { program, page }
  }
  const pairing = join(userData, 'whatsapp-auth')
  let { program, page } = await start()
  try {
    await page.evaluate(() => whatsappApi.connect())
    // The listener is added after connect() has resolved, so the code must still reach a page that
    // subscribes late.
    const qrCode = page.evaluate(() => new Promise((shown) => void whatsappApi.onQrCode(shown)))
    expect(await qrCode).toBe('A text for the phone to scan')
    await program.call('scanWhatsAppCode')
    await until('the link', async () => (await status(page)) === 'connected')
    await until('the pairing', () => existsSync(join(pairing, 'creds.json')))
    // Stored as plain JSON, the pairing would contain a brace.
    for (const file of readdirSync(pairing))
      expect(readFileSync(join(pairing, file), 'utf8')).not.toContain('{')

    await program.stop()
    ;({ program, page } = await start())
    // There is no connect() and no scan after this start: the stored pairing alone has to restore
    // the link.
    await until('the link', async () => (await status(page)) === 'connected')
    expect(await send(page, '+65 6123 4567')).toEqual({ success: true })
    expect(await send(page, '98765 43000')).toEqual({
      success: false,
      error: 'Nobody uses WhatsApp with this number',
    })
    expect(await send(page, '98765 43999')).toEqual({
      success: false,
      error: 'WhatsApp did not answer. Check the connection and send it again.',
    })
    // The unanswered send is followed by a new connection, and the next steps need it to be up.
    await until('the next connection', async () => (await status(page)) === 'connected')
    await program.call('wakeUp')
    expect(await status(page)).toBe('disconnected')
    await until('the connection after a sleep', async () => (await status(page)) === 'connected')
    expect(await send(page, '98765 43888')).toEqual({
      success: false,
      error: expect.stringContaining('WhatsApp refused the message') as string,
    })
    // A number without a country code gets 91 in front, so this becomes 919876543777, while +65
    // above is kept as 6561234567.
    expect(await send(page, '98765 43777')).toEqual({ success: true })
    await until('both messages', async () => (await program.call('whatsAppMessages')).length === 2)
    // The three failed sends must leave no message behind.
    expect(await program.call('whatsAppMessages')).toEqual(
      ['6561234567', '919876543777'].map((number) => ({
        to: `${number}@s.whatsapp.net`,
        fileName: 'note.pdf',
        text: '%PDF',
      })),
    )

    // Unlike the disconnection after a sleep, this one is final: the pairing folder goes too, so a
    // later start has nothing to resume.
    await program.call('endWhatsApp', 401)
    await until('the end of the link', async () => (await status(page)) === 'disconnected')
    await until('the pairing to be forgotten', () => !existsSync(pairing))
  } finally {
    // `program` is whichever start came last. It stops before its services and its folder go away.
    await program.stop()
    await services.close()
    rmSync(userData, { recursive: true, force: true })
  }
})
