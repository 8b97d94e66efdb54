/*
 * Checks that a window filling the screen shrinks to the sign-in panel and gets its old size and
 * mode back, even if the panel is left before the shrinking is done. A fake window keeps its
 * bounds and mode in a state object that the panel code changes through the usual window methods,
 * while fake timers step over the layout delay.
 */
import { EventEmitter } from 'node:events'
import type { BrowserWindow } from 'electron'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createLoginPanel } from './login-panel.ts'

/**
 * Hoisted because vi.mock runs before the imports, and its factory needs this work area.
 */
const screen = vi.hoisted(() => ({ x: 0, y: 0, width: 1600, height: 1000 }))
vi.mock('electron', () => ({
  screen: {
    getDisplayMatching: () => ({ workArea: screen }),
    getDisplayNearestPoint: () => ({ workArea: screen }),
  },
}))

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const normal = { x: 100, y: 100, width: 1024, height: 660 }
/**
 * The panel's place in the work area: x is 0 + 1600 - 340 - 16 = 1244, and y is 0 + 16.
 */
const corner = { x: 1244, y: 16, width: 340, height: 440 }

function largeWindow(how: 'maximized' | 'fullScreen') {
  const state = { bounds: screen, maximized: false, fullScreen: false, [how]: true }
  const events = new EventEmitter()
  const fill = (way: typeof how, on: boolean) =>
    Object.assign(state, { [way]: on, bounds: on ? screen : normal })
  const window = Object.assign(events, {
    webContents: { isDestroyed: () => false, send() {} },
    isDestroyed: () => false,
    isMaximized: () => state.maximized,
    isFullScreen: () => state.fullScreen,
    isResizable: () => true,
    isMinimizable: () => true,
    isMaximizable: () => true,
    getMinimumSize: () => [1024, 660],
    getBounds: () => state.bounds,
    getNormalBounds: () => normal,
    setBounds: (bounds: typeof normal) => void (state.bounds = bounds),
    maximize: () => fill('maximized', true),
    unmaximize: () => fill('maximized', false),
    setFullScreen(on: boolean) {
      // Windows emits the event before it changes the state
      if (!on) events.emit('leave-full-screen')
      fill('fullScreen', on)
    },
    setAlwaysOnTop() {},
    setResizable() {},
    setMinimizable() {},
    setMaximizable() {},
    setMinimumSize() {},
  })
  return { window: window as unknown as BrowserWindow, state }
}

it.each(['maximized', 'fullScreen'] as const)('shrinks a %s window to the panel, and restores it', (how) => {
  const { window, state } = largeWindow(how)
  const panel = createLoginPanel()
  panel.enterLoginPip(window)
  // Covers both delays: 500 ms after un-maximising, and the zero timeout after leaving full
  // screen.
  vi.advanceTimersByTime(500)
  expect(state).toEqual({ bounds: corner, maximized: false, fullScreen: false })
  panel.exitLoginPip('/main/')
  expect(state).toMatchObject({ bounds: screen, [how]: true })

  // Exit before the window has finished shrinking
  panel.enterLoginPip(window)
  panel.exitLoginPip('/main/')
  // Lets the layout timer left over from the cancelled entry fire. It must find that its panel is
  // gone and leave the restored window alone.
  vi.advanceTimersByTime(500)
  expect(state).toMatchObject({ bounds: screen, [how]: true })
})
