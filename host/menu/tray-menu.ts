import { app, type MenuItemConstructorOptions } from 'electron'
import { push } from '../bridge/channels.ts'
import type { TrayAppointment } from '../bridge/contract.ts'
import type { MainWindow, Reporting, ScribeState, SendScribeCommand, TokenStore } from '../contracts.ts'
import type { HostEnvironment } from '../environment.ts'
import { appointmentDetail } from './appointments.ts'

type Items = MenuItemConstructorOptions[]

export interface TrayMenuOptions {
  environment: HostEnvironment
  mainWindow: Pick<MainWindow, 'openMainWindow' | 'page'>
  tokens: Pick<TokenStore, 'isSignedIn'>
  scribe: ScribeState
  reporting: Reporting
  sendScribeCommand: SendScribeCommand
  appointments: readonly TrayAppointment[]
}

const separator = { type: 'separator' as const }

export function buildTrayMenu(options: TrayMenuOptions): Items {
  const { environment, mainWindow, tokens } = options
  const open = () => mainWindow.openMainWindow()
  const exit = { label: 'Exit', click: () => app.quit() }
  if (!tokens.isSignedIn()) return [{ label: 'Login', click: open }, separator, exit]
  return [
    ...appointmentItems(options),
    ...recordingItems(options),
    separator,
    { label: 'My Queue', click: open },
    { label: 'Past Sessions', click: open },
    separator,
    { label: `NalvoScribe v${environment.version}`, enabled: false },
    exit,
  ]
}

/** The state is read again at the click: the menu is a snapshot. */
function recordingItems({ scribe, sendScribeCommand }: TrayMenuOptions): Items {
  const wasRunning = scribe.recordingRunning
  const startOrStop = {
    label: wasRunning ? 'Stop Recording' : 'Start New Session',
    click() {
      // "Stop Recording" must not start another if the recording has ended while the menu was open.
      if (wasRunning && !scribe.recordingRunning) return
      sendScribeCommand(scribe.recordingRunning ? 'stop' : 'start', 'tray')
    },
  }
  if (!scribe.recordingRunning) return [startOrStop]
  const pauseOrResume = {
    label: scribe.paused ? 'Resume' : 'Pause',
    click: () => sendScribeCommand(scribe.paused ? 'resume' : 'pause', 'tray'),
  }
  return [startOrStop, pauseOrResume]
}

function appointmentItems(options: TrayMenuOptions): Items {
  const { environment, scribe, appointments } = options
  const items: Items = []
  let section: string | null = null
  for (const appointment of appointments) {
    if (appointment.section !== section) {
      if (items.length) items.push(separator)
      section = appointment.section
      items.push({ label: section, enabled: false })
    }
    const detail = appointmentDetail(appointment)
    const name = appointment.patientName
    items.push({
      ...(environment.platform === 'darwin'
        ? { label: name, sublabel: detail }
        : { label: `${name}  •  ${detail}` }),
      enabled: !scribe.recordingRunning,
      click: () => startWith(appointment, options),
    })
  }
  return items.length ? [...items, separator] : []
}

function startWith(appointment: TrayAppointment, { mainWindow, scribe, reporting }: TrayMenuOptions): void {
  const { appointmentId, patientOid: oid, patientName: name, age, gender, mobile } = appointment
  reporting.recordBreadcrumb('scribe', 'appointment_selected', { source: 'tray', patient_oid: oid })
  mainWindow.openMainWindow()
  // A recording may have started since this menu was built.
  if (scribe.recordingRunning) return
  push(mainWindow.page(), 'scribe:start-with-appointment', { appointmentId, oid, name, age, gender, mobile })
}
