import { create } from 'zustand'

interface PanelState {
  isOpen: boolean
  open: () => void
  close: () => void
  toggle: () => void
}

/** Whether the panel is open. Kept across sessions, but every page load starts closed. */
export const askAiPanelStore = create<PanelState>((set) => ({
  isOpen: false,
  open: () => set({ isOpen: true }),
  close: () => set({ isOpen: false }),
  toggle: () => set(({ isOpen }) => ({ isOpen: !isOpen })),
}))

export const PANEL_WIDTH_PX = 416
const MENU_GAP_PX = 16
/** Below this window width the panel covers the page instead of sitting beside it. */
const SIDE_BY_SIDE_MIN_PX = 768

/** The width at the window's right edge that floating menus keep clear of. */
export const askAiPanelWidth = (): number =>
  askAiPanelStore.getState().isOpen && window.innerWidth >= SIDE_BY_SIDE_MIN_PX
    ? PANEL_WIDTH_PX + MENU_GAP_PX
    : 0

export const askAiShortcutLabel = (): string =>
  globalThis.navigator?.platform.toUpperCase().includes('MAC') ? '⌘I' : 'Ctrl+I'
