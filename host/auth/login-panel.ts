import { screen, type BrowserWindow, type Rectangle } from 'electron'
import { push } from '../bridge/channels.ts'
import type { LoginPanelState } from '../bridge/contract.ts'

const panelSize = { width: 340, height: 440 }
const edgeGap = 16
/** How long the system takes to bring a maximised window back to its size. */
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

export type LoginPanel = ReturnType<typeof createLoginPanel>

/**
 * While the doctor signs in in the browser, the window is a small panel at the top right of the screen, above the
 * browser. Afterwards it is what it was.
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
    // The doctor may have left the panel before the window was ready for it.
    const layOut = () => {
      if (panel !== entered || window.isDestroyed()) return
      applyLoginPipLayout(window)
      push(window.webContents, 'login-pip:state', entered.state)
    }
    if (entered.before.fullScreen) {
      // Windows says so before it gives the window its earlier size back.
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
    // Also under a maximised window: it has this size when the doctor makes it smaller.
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

/** Some systems don't call a window maximised that they made as large as the screen. */
function fillsScreen(window: BrowserWindow): boolean {
  const { x, y, width, height } = window.getBounds()
  const { workArea } = screen.getDisplayNearestPoint({ x, y })
  return width >= workArea.width * 0.95 && height >= workArea.height * 0.95
}
