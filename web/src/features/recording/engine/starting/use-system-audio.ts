/*
 * Combines the stored system audio preference, the session's override and the host's permission
 * states into one object for the interface. One effect loads the saved preference into the store
 * and then follows its updates; another reads both permissions on mount and again whenever the
 * window gains focus. Without the 'desktop-settings' capability neither effect runs, so the
 * permissions stay 'unknown' and nothing counts as blocked.
 */
import { useCallback, useEffect, useState } from 'react'
import type { PermissionState as HostPermission } from '@bridge/contract.ts'
import { useCapabilities, usePlatform } from '@/core/platform'
import { useAppStore } from '@/core/store'

/**
 * Whether recordings include system audio: the saved preference, this session's choice, and what blocks it.
 */
export function useSystemAudio() {
  const { audioCapture, desktopSettings } = usePlatform()
  const isSupported = useCapabilities().has('desktop-settings')
  const systemAudioDefault = useAppStore((state) => state.systemAudioDefault)
  const override = useAppStore((state) => state.sessionSystemAudioOverride)
  const setSystemAudioDefault = useAppStore((state) => state.setSystemAudioDefault)
  const setSessionEnabled = useAppStore((state) => state.setSessionSystemAudioOverride)
  const [permissions, setPermissions] = useState<{ system: HostPermission; microphone: HostPermission }>({
    system: 'unknown',
    microphone: 'unknown',
  })

  useEffect(() => {
    if (!isSupported) return undefined
    let mounted = true
    desktopSettings.getSystemAudioPrefs().then(
      ({ enabled }) => {
        // The promise cannot be cancelled, so an answer that comes after the cleanup is dropped
        // here.
        if (mounted) setSystemAudioDefault(enabled)
      },
      () => {},
    )
    const stop = desktopSettings.onSystemAudioPrefsUpdated(({ enabled }) => setSystemAudioDefault(enabled))
    return () => {
      mounted = false
      stop()
    }
  }, [isSupported, desktopSettings, setSystemAudioDefault])

  // The doctor may come back from the system's settings.
  useEffect(() => {
    if (!isSupported) return undefined
    let mounted = true
    const read = async () => {
      // Both are read before either is shown. If one read fails, the state keeps its previous
      // pair.
      const [system, microphone] = await Promise.all([
        audioCapture.getSystemAudioPermission(),
        audioCapture.getMicrophonePermission(),
      ])
      if (mounted) setPermissions({ system, microphone })
    }
    const update = () => void read().catch(() => {})
    update()
    window.addEventListener('focus', update)
    return () => {
      mounted = false
      window.removeEventListener('focus', update)
    }
  }, [isSupported, audioCapture])

  const updateDefault = useCallback(
    async (enabled: boolean) => {
      // The store takes the value that the host returns, not the one asked for. If the call
      // rejects, the store stays as it was and the caller gets the error.
      const saved = await desktopSettings.updateSystemAudioPrefs({ enabled })
      setSystemAudioDefault(saved.enabled)
    },
    [desktopSettings, setSystemAudioDefault],
  )
  const openSettings = useCallback(() => audioCapture.openSystemAudioSettings(), [audioCapture])

  // Only 'denied' blocks; 'unknown' does not. An override of false wins over a default of true,
  // because `??` falls through on null or undefined alone.
  return {
    isSupported,
    isBlocked: permissions.system === 'denied',
    isMicBlocked: permissions.microphone === 'denied',
    systemAudioDefault,
    sessionEnabled: override ?? systemAudioDefault,
    setSessionEnabled,
    updateDefault,
    openSettings,
  }
}
