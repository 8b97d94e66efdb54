/*
 * Holds the shortcut form as two layers: what the host has stored, and the doctor's unsaved edits
 * on top. While listening, a window listener turns the next key press into an edit. Saving sends
 * just the differences from the stored values and then calls `onShortcutSaved`.
 */
import { useEffect, useReducer, useState } from 'react'
import type { ShortcutPrefs } from '@bridge/contract.ts'
import { setCapturingShortcut } from '@/core/input'
import { useDesktopSettings } from '@/core/platform'
import { toast } from '@/core/ui'
import { captureShortcut, defaultShortcutFor, detectShortcutOs } from './shortcut-keys'

export type HotkeyTab = 'preset' | 'custom'
export type ShortcutSetting = ReturnType<typeof useShortcutSetting>

interface ShortcutForm {
  hotkeyEnabled: boolean
  hotkeyTab: HotkeyTab
  selectedPreset: string
  customKey: string
  customKeyError: string | null
  isListeningForKey: boolean
}

/**
 * A stored shortcut equal to the preset opens the preset tab; any other opens the custom tab.
 */
function formOf({ enabled, shortcut }: ShortcutPrefs, preset: string): ShortcutForm {
  return {
    hotkeyEnabled: enabled,
    hotkeyTab: shortcut === preset ? 'preset' : 'custom',
    selectedPreset: preset,
    customKey: shortcut,
    customKeyError: null,
    isListeningForKey: false,
  }
}

/** The global shortcut that starts and stops a recording. It is written only by `handleSaveShortcut`. */
export function useShortcutSetting(onShortcutSaved: () => void) {
  const desktopSettings = useDesktopSettings()
  const [os] = useState(detectShortcutOs)
  const preset = defaultShortcutFor(os)
  // Stands in until the host answers, and remains if loading fails.
  const [saved, setSaved] = useState<ShortcutPrefs>({ enabled: true, shortcut: preset })
  /** What the doctor changed stays, even if the helper's answer comes later. */
  const [edits, edit] = useReducer(
    (earlier: Partial<ShortcutForm>, change: Partial<ShortcutForm>) => ({ ...earlier, ...change }),
    {},
  )
  // The order matters: edits come last and win over a stored value that arrives late.
  const form = { ...formOf(saved, preset), ...edits }
  const [isSavingShortcut, setIsSaving] = useState(false)

  useEffect(() => {
    desktopSettings.getShortcutPreferences().then(
      ({ enabled, shortcut }) => setSaved({ enabled, shortcut: shortcut.trim() || preset }),
      (error: unknown) => console.error('[Settings] failed to load shortcut preferences', error),
    )
  }, [desktopSettings, preset])

  useEffect(() => {
    if (!form.isListeningForKey) return undefined
    const capture = (event: KeyboardEvent) => {
      // Nothing else may act on the press: Escape would close the dialog, other keys could start a recording.
      event.preventDefault()
      event.stopImmediatePropagation()
      const captured = captureShortcut(event, os)
      // A modifier on its own gives null, so listening goes on until a main key follows. A
      // rejected combination also ends listening, but leaves its error.
      if (captured)
        edit({ customKey: captured.shortcut, customKeyError: captured.error, isListeningForKey: false })
    }
    setCapturingShortcut(true)
    // The capture phase on the window runs before handlers on the elements inside, so the press
    // can be stopped before it reaches them.
    window.addEventListener('keydown', capture, { capture: true })
    return () => {
      setCapturingShortcut(false)
      window.removeEventListener('keydown', capture, { capture: true })
    }
  }, [form.isListeningForKey, os, edit])

  const isCustom = form.hotkeyTab === 'custom'
  // An error on the custom key does not block saving while the preset tab is open, because that
  // key would not be sent.
  const canSaveShortcut = !isSavingShortcut && !(isCustom && (form.isListeningForKey || form.customKeyError))

  async function handleSaveShortcut(): Promise<void> {
    if (!canSaveShortcut) return
    const shortcut = isCustom ? form.customKey : form.selectedPreset
    // Spreading `false` adds nothing. With `Ctrl + S` stored and `Ctrl + K` chosen, the result is
    // `{ shortcut: 'Ctrl + K' }`.
    const changes = {
      ...(form.hotkeyEnabled !== saved.enabled && { enabled: form.hotkeyEnabled }),
      ...(shortcut !== saved.shortcut && { shortcut }),
    }
    // Nothing to write still counts as saved, so the caller can carry on.
    if (!Object.keys(changes).length) return onShortcutSaved()
    setIsSaving(true)
    try {
      setSaved(await desktopSettings.updateShortcutPreferences(changes))
      onShortcutSaved()
    } catch (error) {
      console.error('[Settings] failed to save shortcut preferences', error)
      toast.error('The shortcut could not be saved. Please try again.')
    }
    setIsSaving(false)
  }

  return {
    ...form,
    // The error is hidden while listening, but kept: the rejected keys are still there if listening is
    // cancelled.
    customKeyError: form.isListeningForKey ? null : form.customKeyError,
    presets: [preset],
    isSavingShortcut,
    canSaveShortcut,
    handleSaveShortcut,
    // Switching the shortcut on or off, or changing tabs, also ends listening; otherwise the
    // window would go on swallowing key presses.
    onHotkeyEnabledChange: (hotkeyEnabled: boolean) => edit({ hotkeyEnabled, isListeningForKey: false }),
    onHotkeyTabChange: (hotkeyTab: HotkeyTab) => edit({ hotkeyTab, isListeningForKey: false }),
    onSelectedPresetChange: (selectedPreset: string) => edit({ selectedPreset }),
    onStartListening: () => edit({ isListeningForKey: true }),
    cancelListening: () => edit({ isListeningForKey: false }),
    // Changes the form only. The host keeps the old shortcut until the form is saved.
    onResetToDefault: () => edit({ hotkeyTab: 'preset', customKey: preset, customKeyError: null }),
  }
}
