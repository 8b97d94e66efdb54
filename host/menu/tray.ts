import { join } from 'node:path'
import { app, Menu, nativeImage, nativeTheme, Tray, type NativeImage } from 'electron'
import type { TrayAppointment } from '../bridge/contract.ts'
import type { HostEnvironment } from '../environment.ts'
import { trayTitle } from './appointments.ts'
import { buildTrayMenu, type TrayMenuOptions } from './tray-menu.ts'

const titleRefreshMs = 60_000

interface TrayKeeper {
  createTray(): void
  /** Rebuilds the menu from the current state, and refreshes the title. */
  refresh(): void
  setAppointments(appointments: unknown): void
  stopTitleTimer(): void
  destroy(): void
}

export function createTrayKeeper(
  options: Omit<TrayMenuOptions, 'appointments'> & { environment: HostEnvironment },
): TrayKeeper {
  const { environment, mainWindow, tokens } = options
  const { platform, folders } = environment
  let tray: Tray | null = null
  let titleTimer: NodeJS.Timeout | undefined
  let trayAppointments: TrayAppointment[] = []

  function trayIcon(): NativeImage {
    const image = (name: string) =>
      nativeImage.createFromPath(join(folders.app, 'build', 'icons', 'tray', `${name}.png`))
    if (platform !== 'darwin') {
      // On Windows the task bar can be dark while the windows are light, as Windows 10 has it by default.
      const isDark =
        platform === 'win32'
          ? nativeTheme.shouldUseDarkColorsForSystemIntegratedUI
          : nativeTheme.shouldUseDarkColors
      return image(isDark ? 'tray-dark' : 'tray-light')
    }
    const icon = image('iconTemplate')
    icon.setTemplateImage(true)
    return icon
  }

  function refreshTrayTitle(): void {
    if (platform !== 'darwin') return
    tray?.setTitle(tokens.isSignedIn() ? trayTitle(trayAppointments, new Date()) : '')
  }

  function refresh(): void {
    tray?.setContextMenu(
      Menu.buildFromTemplate(buildTrayMenu({ ...options, appointments: trayAppointments })),
    )
    refreshTrayTitle()
  }

  return {
    createTray() {
      tray = new Tray(trayIcon())
      tray.setToolTip(app.getName())
      refresh()
      titleTimer = setInterval(refreshTrayTitle, titleRefreshMs)
      if (platform !== 'win32') return
      tray.on('click', () => mainWindow.openMainWindow())
      nativeTheme.on('updated', () => tray?.setImage(trayIcon()))
    },
    refresh,
    setAppointments(appointments) {
      trayAppointments = Array.isArray(appointments) ? (appointments as TrayAppointment[]) : []
      refresh()
    },
    stopTitleTimer: () => clearInterval(titleTimer),
    destroy() {
      tray?.destroy()
      tray = null
    },
  }
}
