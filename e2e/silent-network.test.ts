/*
 * Checks that a consultation loses and duplicates nothing when requests hang without an answer.
 * The application's pages are copied and pointed at an HTTPS address of local services, then a
 * recording and a typed note are made while requests are held open. After the hold is lifted, the
 * services' request log and stored session show whether the words and the audio arrived once each.
 */
import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { services as allServices } from '@services/all.ts'
import { createCertificate } from '@services/certificate.ts'
import { startServices } from '@services/server.ts'
import { openApp } from './harness/app.ts'
import { expectAllAudio, heldSessions, recordSpeech, secondsIn } from './harness/consultation.ts'
import { until } from './harness/until.ts'
import { workspaceOf } from './harness/workspace.ts'

/** Only HTTPS requests pass the host, so this copy of the application reaches the services over HTTPS. */
async function startOverTls() {
  const appFolder = mkdtempSync(join(tmpdir(), 'nalvoscribe-tls-'))
  const certificate = await createCertificate()
  // Port 0 lets the system choose a free port, for plain and TLS connections alike, so parallel
  // runs don't collide.
  const services = await startServices({
    services: allServices(),
    port: 0,
    tls: { ...certificate, port: 0 },
  })
  const speech = recordSpeech()
  // Registered before the files are copied, so a setup that fails further on still cleans up.
  onTestFinished(async () => {
    await services.close()
    speech.remove()
    rmSync(appFolder, { recursive: true, force: true, maxRetries: 10 })
  })
  writeFileSync(join(appFolder, 'certificate.pem'), certificate.cert)
  const pages = join(appFolder, 'external/nalvoscribe-web/out')
  cpSync('external/nalvoscribe-web/out', pages, { recursive: true })
  for (const name of readdirSync(pages, { recursive: true, encoding: 'utf8' })) {
    if (!name.endsWith('.js')) continue
    const path = join(pages, name)
    // The built scripts contain the service address as text. It is replaced in the copy only,
    // which leaves the build usable for other tests.
    writeFileSync(path, readFileSync(path, 'utf8').replaceAll('http://localhost:4810', services.tlsUrl!))
  }
  // Node reads the extra certificate file when a process starts, so the file is written first and
  // its path is passed in the environment.
  return openApp({
    services,
    microphone: speech.microphone,
    settings: { appFolder, issuer: services.tlsUrl!, apiHost: services.tlsUrl! },
    env: { NODE_EXTRA_CA_CERTS: join(appFolder, 'certificate.pem') },
  })
}

// The waits for the first file and for the retries alone may take 190 seconds, so this test has
// its own limit in place of the configured one.
it('saves the words and the audio, each once, after a network that answered nothing', async () => {
  const { page, services } = await startOverTls()
  const { press, tab, note } = workspaceOf(page)
  const session = async () => (await heldSessions(services.url))[0]!
  const files = async () => Object.keys((await session()).files).length
  await press('New Session')
  await press('Start transcribing')
  // One file gets through before the network goes silent, so a second file later shows that
  // uploading has resumed.
  await until('the first file', files, 40_000)
  await tab('Session Context').click()
  // Keyboard input goes to the focused element, so the note takes the focus before the fault
  // begins.
  await note.click()

  // The promise never settles, so requests get neither a response nor an error, and the page has
  // to give up on them by itself.
  services.fail({ path: '/', heldUntil: new Promise(() => {}) })
  await page.keyboard.type('Penicillin allergy')
  const unanswered = () => services.log.filter(({ status }) => status === 0).length
  // More than there are connections, so those that the page has given up must make room
  await until('the retries', () => unanswered() >= 10, 150_000)
  services.clearFaults()
  // Splitting at the phrase gives two parts when it occurs once. Words saved twice in one body
  // would give three parts and not match.
  await until('the words', () =>
    services.log.some(({ status, body }) => status === 200 && body.split('Penicillin allergy').length === 2),
  )
  await until('the audio', async () => (await files()) > 1)

  // The timer is read before the session ends, as the measure for how much audio must be there.
  const spoken = secondsIn(await page.getByRole('timer').textContent())
  await press('End session')
  // The condition returns the session itself once it has an end, so `ended` is the stored result.
  const ended = await until('the end', async () => (await session()).end && session())
  expectAllAudio(ended, spoken)
  // `files` has one key per name while `received` is a list, so a file sent twice would make the
  // list longer.
  expect(ended.received).toHaveLength(Object.keys(ended.files).length)
}, 480_000)
