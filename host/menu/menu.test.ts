/*
 * Tests the tray, the application menu and the global shortcuts together with a real scribe state,
 * while `desk` shows what reached the fake desktop. setUp gives each test its own state and a
 * `sent` log, in which window openings, page messages and scribe commands land in the order they
 * happen. Tests move the state with `report`, press items or shortcuts, and compare that log. Time
 * is faked from a fixed `now`, since titles and the shortcuts' waiting periods depend on it.
 */
import { globalShortcut, nativeTheme } from 'electron'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { desk } from '../../dev/shell/desk.ts'
import type { TrayAppointment } from '../bridge/contract.ts'
import type { Reporting } from '../contracts.ts'
import type { Platform } from '../environment.ts'
import { createScribeState } from '../status/scribe-state.ts'
import { silentReporting, testEnvironment } from '../testing.ts'
import { refreshToggleItem, setApplicationMenu } from './application-menu.ts'
import { trayTitle } from './appointments.ts'
import { createShortcuts, normalizeAccelerator } from './shortcuts.ts'
import { buildTrayMenu } from './tray-menu.ts'
import { createTrayKeeper } from './tray.ts'

const now = new Date('2026-01-05T10:00:00Z')
beforeEach(() => void vi.useFakeTimers({ now }))
// `desk` is shared by the tests, so shortcuts left registered would make a later registration of
// the same keys fail or fire an old handler.
afterEach(() => {
  vi.useRealTimers()
  desk.shortcuts.clear()
  desk.takenShortcuts.clear()
})

const appointment = (given: Partial<TrayAppointment>): TrayAppointment => ({
  appointmentId: 'a1',
  patientOid: 'p1',
  patientName: 'Asha Rao',
  age: 34,
  gender: 'F',
  mobile: null,
  time: '10:30 AM',
  status: 'Booked',
  fullDate: '2026-01-05T11:15:00Z',
  section: 'Booked',
  ...given,
})
/**
 * Age 0 and a gender other than M or F cover two edge cases of the detail line: "0 yrs" is kept,
 * and no gender word follows it.
 */
const ongoing = appointment({ section: 'Ongoing', patientName: 'Ravi Iyer', age: 0, gender: 'O' })
const booked = appointment({})

function setUp(platform: Platform = 'win32') {
  const scribe = createScribeState()
  // Passes 'status' as the cause, because the shortcuts clear their start time on that cause when
  // no recording is running.
  const report = (processingStatus: string) => scribe.set({ processingStatus, sessionId: '' }, 'status')
  const sent: string[] = []
  const sendScribeCommand = (word: string, source: string) => void sent.push(`${word} ${source}`)
  const page = { isDestroyed: () => false, send: (channel: string) => void sent.push(channel) }
  const mainWindow = { openMainWindow: () => void sent.push('open'), page: () => page as never }
  return {
    environment: testEnvironment({}, { platform }),
    scribe,
    report,
    sent,
    sendScribeCommand,
    mainWindow,
  }
}

/**
 * Renders the items as short strings, so that a whole menu can be compared at a glance: a dash for
 * a separator and "(off)" for a disabled item. `press` finds an item by the start of its label and
 * calls its click directly, even if the item is disabled.
 */
function buildTray(setup: ReturnType<typeof setUp>, appointments: TrayAppointment[], signedIn = true) {
  const items = buildTrayMenu({
    ...setup,
    tokens: { isSignedIn: () => signedIn },
    reporting: silentReporting,
    appointments,
  })
  const shown = items.map(({ label, type, enabled }) =>
    type === 'separator' ? '—' : `${label}${enabled === false ? ' (off)' : ''}`,
  )
  const press = (label: string) =>
    (items.find((item) => item.label?.startsWith(label)) as { click: () => void }).click()
  return { shown, press }
}

it('the tray enables only the available queue and recording actions', () => {
  const setup = setUp()
  expect(buildTray(setup, [], false).shown).toEqual(['Login', '—', 'Exit'])
  const idle = buildTray(setup, [ongoing, booked])
  expect(idle.shown).toEqual([
    'Ongoing (off)',
    'Ravi Iyer  •  0 yrs  •  10:30 AM',
    '—',
    'Booked (off)',
    'Asha Rao  •  34 yrs, Female  •  10:30 AM',
    '—',
    'Start New Session',
    '—',
    'My Queue',
    'Past Sessions',
    '—',
    'NalvoScribe v1.2.3 (off)',
    'Exit',
  ])
  idle.press('Asha')
  setup.report('paused')
  const paused = buildTray(setup, [booked])
  expect(paused.shown.slice(1, 5)).toEqual([
    'Asha Rao  •  34 yrs, Female  •  10:30 AM (off)',
    '—',
    'Stop Recording',
    'Resume',
  ])
  paused.press('Resume')
  setup.report('processing')
  // This menu was built while paused, but the recording has ended since. The press must send
  // nothing, as the log below shows, so the item has to look at the current state when clicked.
  paused.press('Stop Recording')
  expect(setup.sent).toEqual(['open', 'scribe:start-with-appointment', 'resume tray'])
})

it.each([
  [[booked, ongoing], 'Ravi Iyer • Now'],
  [[booked], 'Asha Rao • in 1h 15m'],
  [[appointment({ fullDate: '2026-01-05T10:00:20Z' })], 'Asha Rao • Now'],
  [[appointment({ fullDate: '2026-01-05T09:00:00Z' })], ''],
])('shows the next patient in the tray title', (appointments, title) => {
  // The rows cover an ongoing visit winning over a booked one, a wait of 75 minutes, a start 20
  // seconds away that rounds to 0, and a booked time already past, which leaves the title empty.
  expect(trayTitle(appointments, now)).toBe(title)
})

it('the tray icon suits the Windows task bar, whatever the theme of the windows', () => {
  const setup = setUp()
  const { folders } = setup.environment
  const tray = createTrayKeeper({
    ...setup,
    environment: { ...setup.environment, folders: { ...folders, app: process.cwd() } },
    tokens: { isSignedIn: () => false },
    reporting: silentReporting,
  })
  const icon = () => (desk.trays[0]!.image as { path: string }).path
  tray.createTray()
  expect(icon()).toMatch(/tray-light\.png$/)
  // Changes just the flag for the system's own surfaces and then emits the event, so the icon must
  // follow that flag and be replaced while the tray exists.
  Object.assign(nativeTheme, { shouldUseDarkColorsForSystemIntegratedUI: true })
  nativeTheme.emit('updated')
  expect(icon()).toMatch(/tray-dark\.png$/)
  tray.stopTitleTimer()
  tray.destroy()
})

it('the menu reflects the recording state, and brings the window forward for the settings', () => {
  const setup = setUp('darwin')
  const menuOptions = { ...setup, commands: setup, runUpdateCheck: () => {} }
  const autoLaunch = { getAutoLaunchPref: () => true, setAutoLaunchPref: () => {} }
  setApplicationMenu({ ...menuOptions, autoLaunch })
  // The menu was built while idle, so its item still says Start Recording until the refresh.
  setup.report('recording')
  refreshToggleItem(setup.scribe)
  const item = desk.menu?.getMenuItemById('recording-toggle')
  item?.click()
  // splice(0) also empties the log, so the next expectation sees the settings click alone.
  expect([item?.label, setup.sent.splice(0)]).toEqual(['Stop Recording', ['stop menu']])
  desk.menu?.find(({ label }) => label === 'Settings…')?.click()
  expect(setup.sent).toEqual(['open', 'app:open-user-defaults'])
})

it('the toggle shortcut is ignored just after it started or ended a recording', () => {
  const setup = setUp()
  const options = { platform: 'win32' as const, reporting: silentReporting, writeOverlayLog: () => {} }
  const shortcuts = createShortcuts({ ...setup, ...options })
  shortcuts.registerToggleShortcut('Alt+S')
  shortcuts.registerPauseShortcut()
  const press = (accelerator: string) => desk.shortcuts.get(accelerator)?.()
  // Nothing is being recorded yet, so the pause shortcut sends nothing.
  press('Alt+P')
  press('Alt+S')
  // Comes 0 ms after the start, within the 5000 ms debounce, and is ignored.
  press('Alt+S')
  setup.report('recording')
  // Sets the wall clock back an hour. The waits must not notice, which is why they are measured
  // with performance.now.
  vi.setSystemTime(Date.now() - 3_600_000) // by the user
  vi.advanceTimersByTime(3000)
  // 3000 ms after the start the toggle is still ignored, while the pause below goes through, as it
  // has no debounce.
  press('Alt+S')
  press('Alt+P')
  vi.advanceTimersByTime(3000)
  // Now 6000 ms have passed, so this press stops the recording.
  press('Alt+S')
  setup.report('processing')
  vi.advanceTimersByTime(400)
  // 400 ms after the end is below the 1500 ms limit, so no new recording starts and the log stays
  // at three entries. The next press comes 2400 ms after the end and does start one.
  press('Alt+S')
  expect(setup.sent).toHaveLength(3)
  vi.advanceTimersByTime(2000)
  press('Alt+S')
  // The start took longer than the shortcut waits
  vi.advanceTimersByTime(6000)
  setup.report('recording')
  // The debounce is over after 6000 ms, but the recording has begun just now, so `hasJustStarted`
  // has to hold back this stop.
  press('Alt+S')
  expect(setup.sent).toEqual([
    'start keyboard-shortcut',
    'pause keyboard-shortcut-pause-resume',
    'stop keyboard-shortcut',
    'start keyboard-shortcut',
  ])
})

it('a failed shortcut registration is reported, and leaves other shortcuts registered', () => {
  const reportError = vi.fn<Reporting['reportError']>()
  const options = { platform: 'darwin' as const, writeOverlayLog: () => {} }
  const shortcuts = createShortcuts({
    ...setUp(),
    ...options,
    reporting: { ...silentReporting, reportError },
  })
  shortcuts.registerPauseShortcut()
  // The pause shortcut already holds Control+P, so this registration fails and is the first of the
  // two reported errors.
  shortcuts.registerToggleShortcut('Control+P')
  // Makes the next registration alone throw, as Electron does for an accelerator it can't convert.
  // That must count as a failure, not escape to the caller.
  vi.spyOn(globalShortcut, 'register').mockImplementationOnce(() => {
    throw new TypeError('conversion failure')
  })
  shortcuts.registerToggleShortcut('Control+ठ')
  shortcuts.registerToggleShortcut(normalizeAccelerator('Cmd + Shift + R'))
  expect(reportError).toHaveBeenCalledTimes(2)
  // Control+P is still there: the failed attempts were never recorded as the toggle shortcut, so
  // the later success had nothing to unregister.
  expect([...desk.shortcuts.keys()]).toEqual(['Control+P', 'Command+Shift+R'])
})

it.each([
  ['Ctrl + ArrowUp', 'Control+Up'],
  ['Cmd + +', 'Command+Plus'],
  ['Alt + -', 'Alt+-'],
])('registers the shortcut %s as %s', (text, accelerator) => {
  // In "Cmd + +" the last plus is the key itself: it becomes "Plus" before the text is split at
  // the plus signs, otherwise the key would be lost.
  expect(normalizeAccelerator(text)).toBe(accelerator)
})

it('macOS shows the details below the name', () => {
  // Skips the first item, the disabled "Booked" heading. The main window can be an empty object
  // because nothing is clicked.
  const [, item] = buildTrayMenu({
    ...setUp('darwin'),
    mainWindow: {} as never,
    tokens: { isSignedIn: () => true },
    reporting: silentReporting,
    appointments: [booked],
  })
  expect([item?.label, item?.sublabel]).toEqual(['Asha Rao', '34 yrs, Female  •  10:30 AM'])
})
