// npm run onboarding-clip: films a consultation in the built program, for the onboarding's welcome screen.
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { prepare } from './prepare.mjs'

// These modules are imported dynamically because static imports would be evaluated before
// prepare() has finished.
await prepare({ forTests: true })
const { requireSystemTools } = await import('./system-tools.ts')
requireSystemTools(['video'])
await (await import('./build.mjs')).build()
const { applicationPage } = await import('../e2e/harness/consultation.ts')
const { startProgram } = await import('../e2e/harness/program.ts')
const { signedInFolder } = await import('../e2e/harness/signed-in.ts')
const { workspaceOf } = await import('../e2e/harness/workspace.ts')
const { writeSpeech } = await import('./speech.ts')

const ASSETS = 'web/static/assets/onboarding-v2'
const FRAMES_PER_SECOND = 6

const folder = mkdtempSync(join(tmpdir(), 'nalvoscribe-clip-'))
/**
 * Also the name of the next picture. The numbers run from 0 without gaps, as ffmpeg's "%d.png"
 * input expects, and the last picture is frameCount - 1.
 */
let frameCount = 0

/**
 * Writes one picture as often as its duration needs: the default of a sixth of a second gives one
 * file, 1.5 seconds give nine.
 */
function addFrame(picture, seconds = 1 / FRAMES_PER_SECOND) {
  for (let copy = 0; copy < seconds * FRAMES_PER_SECOND; copy++)
    writeFileSync(join(folder, `${frameCount++}.png`), picture)
}

/** Counts frames, not time, so that the clip has the same length on a slow machine. */
async function film(page, seconds, beforeFrame = () => sleep(100)) {
  // Three seconds are 18 screenshots, however long each one takes.
  for (let frame = 0; frame < seconds * FRAMES_PER_SECOND; frame++) {
    await beforeFrame()
    addFrame(await page.screenshot())
  }
}

/**
 * Waiting adds no frames, so slow steps are cut from the clip. The filmed parts of 3, 1 and 1.5
 * seconds and the three stills of 1.5 seconds make 60 frames, or 10 seconds.
 */
async function filmConsultation(page) {
  const { press, note, footer } = workspaceOf(page)
  // Repeats a single screenshot for a still, with animations disabled so that it doesn't freeze a
  // transition halfway.
  const hold = async (seconds) => addFrame(await page.screenshot({ animations: 'disabled' }), seconds)
  await page.setViewportSize({ width: 1024, height: 660 })
  await page.getByRole('button', { name: 'Dismiss "Send via WhatsApp"' }).click()
  await page.getByRole('tab', { name: 'Queue' }).click()
  const card = page.getByRole('listitem').filter({ hasText: 'Ravi Sample' })
  await card.getByRole('button', { name: 'Start recording' }).click()
  // Takes the pointer off the button, so that no hover effect is filmed.
  await page.mouse.move(0, 0)
  // Filming starts only once the timer has passed 00:01.
  await page
    .getByRole('timer')
    .filter({ hasNotText: /00:0[01]/ })
    .waitFor()
  await film(page, 3)

  await press('End session')
  await page.mouse.move(0, 0)
  await film(page, 1)
  await note.getByText('Chief Complaints').waitFor()
  await film(page, 1.5)
  // The button is enabled only later than the first heading appears, so the stills wait for it
  // before they show the note.
  await footer.getByRole('button', { name: 'Review & publish', disabled: false }).waitFor()
  for (const name of ['Chief Complaints', 'Vitals', 'Diagnosis']) {
    await note.getByRole('heading', { name }).evaluate((heading) => {
      // Leaves 64 pixels above the heading when it is scrolled to the top.
      heading.style.scrollMarginTop = '64px'
      heading.scrollIntoView()
    })
    await hold(1.5)
  }
}

/**
 * The frame rate stands before -i, so it applies to the input pictures. The options are split at
 * spaces, so no single option may contain one. A height of -2 keeps the proportions and rounds to
 * an even number, which yuv420p needs: 1024 by 660 becomes 896 by 578.
 */
function encode(input, options, name) {
  const args = ['-y', '-v', 'error', '-framerate', FRAMES_PER_SECOND, '-i', join(folder, input)]
  execFileSync('ffmpeg', [...args, '-vf', 'scale=896:-2', ...options.split(' '), join(ASSETS, name)])
  console.log(`Wrote ${join(ASSETS, name)}`)
}

/**
 * The speech must be on disk before the program starts, since it is passed as the program's
 * microphone.
 */
const microphone = join(folder, 'speech.wav')
writeSpeech(microphone)
const userData = signedInFolder()
const program = await startProgram({ userData, microphone, hasMouse: true })
try {
  await filmConsultation(await applicationPage(program))
  const h264 = '-c:v libx264 -preset veryslow -crf 30 -pix_fmt yuv420p -movflags +faststart'
  encode('%d.png', h264, 'patient-doc-visit_1.mp4')
  // Shown while the clip loads, and instead of it when the system asks for reduced motion.
  encode(`${frameCount - 1}.png`, '-quality 70', 'consultation.webp')
} finally {
  // Stops the program before deleting the user data it works in. This also runs when filming or
  // encoding fails.
  await program.stop()
  for (const path of [userData, folder]) rmSync(path, { recursive: true, force: true })
}
