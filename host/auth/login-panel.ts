import { screen, type BrowserWindow, type Rectangle } from 'electron'
import { push } from '../bridge/channels.ts'
import type { LoginPanelState } from '../bridge/contract.ts'

const panelSize = { width: 340, height: 440 }
const edgeGap = 16
/** How long the system's un-maximise animation takes. */
const unmaximizeMs = 500

interface Panel {
  window: BrowserWindow
  state: LoginPanelState
  before: {
    bounds: Rectangle
    minimumSize: number[]
    resizable: boolean
    minimizable: boolean
    maximizable: boolean
    maximized: boolean
    fullScreen: boolean
  }
}

/**
 * While the doctor signs in through the browser, the window shrinks to an always-on-top panel at the top right of the
 * screen. It is restored afterwards.
 */
export function createLoginPanel() {
  let panel: Panel | null = null

  function enterLoginPip(window: BrowserWindow): void {
    if (panel && !panel.window.isDestroyed()) return
    const entered: Panel = {
      window,
      state: { type: 'waiting' },
      before: {
        bounds: window.getNormalBounds(),
        minimumSize: window.getMinimumSize(),
        resizable: window.isResizable(),
        minimizable: window.isMinimizable(),
        maximizable: window.isMaximizable(),
        maximized: window.isMaximized(),
        fullScreen: window.isFullScreen(),
      },
    }
    panel = entered
    window.setAlwaysOnTop(true, 'floating')
    // The sign-in may have been cancelled while the window was still resizing.
    const layOut = () => {
      if (panel !== entered || window.isDestroyed()) return
      applyLoginPipLayout(window)
      push(window.webContents, 'login-pip:state', entered.state)
    }
    if (entered.before.fullScreen) {
      // Windows emits this event before it restores the window's size.
      window.once('leave-full-screen', () => setTimeout(layOut))
      window.setFullScreen(false)
    } else if (entered.before.maximized || fillsScreen(window)) {
      window.unmaximize()
      setTimeout(layOut, unmaximizeMs)
    } else layOut()
  }

  function exitLoginPip(route: string): void {
    const left = panel
    panel = null
    if (!left || left.window.isDestroyed()) return
    const { window, before } = left
    push(window.webContents, 'login-pip:exit', route)
    window.setAlwaysOnTop(false)
    window.setResizable(before.resizable)
    window.setMinimizable(before.minimizable)
    window.setMaximizable(before.maximizable)
    window.setMinimumSize(before.minimumSize[0] ?? 0, before.minimumSize[1] ?? 0)
    // Set for a maximised window too, which returns to these bounds when it is un-maximised.
    window.setBounds(before.bounds, !before.fullScreen && !before.maximized)
    if (before.fullScreen) window.setFullScreen(true)
    else if (before.maximized) window.maximize()
  }

  return {
    enterLoginPip,
    exitLoginPip,
    showState(state: LoginPanelState): void {
      if (!panel || panel.window.isDestroyed()) return
      panel.state = state
      push(panel.window.webContents, 'login-pip:state', state)
    },
  }
}

function applyLoginPipLayout(window: BrowserWindow): void {
  const { workArea } = screen.getDisplayMatching(window.getBounds())
  window.setMinimumSize(1, 1)
  window.setBounds(
    { ...panelSize, x: workArea.x + workArea.width - panelSize.width - edgeGap, y: workArea.y + edgeGap },
    false,
  )
  window.setMinimumSize(panelSize.width, panelSize.height)
  window.setResizable(false)
  window.setMinimizable(false)
  window.setMaximizable(false)
  push(window.webContents, 'login-pip:enter')
}

/** Some systems don't report a window that fills the screen as maximised. */
function fillsScreen(window: BrowserWindow): boolean {
  const { x, y, width, height } = window.getBounds()
  const { workArea } = screen.getDisplayNearestPoint({ x, y })
  return width >= workArea.width * 0.95 && height >= workArea.height * 0.95
}
