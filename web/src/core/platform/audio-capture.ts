/*
 * Opens and releases the microphone, and reports its permission and the available devices. The
 * browser class works with the standard APIs alone. The desktop class asks the host first for the
 * permission, and adds system audio around the inherited start and stop. Where the host or an API
 * is absent, the permission queries give a neutral value, while a failure to open the microphone
 * reaches the caller. The one lasting state is the uninstaller of the session mix, so that at most
 * one mix is kept per instance.
 */
import type { PermissionState as HostPermission } from '@bridge/contract.ts'
import { hostMember, nothing } from './bridge'
import { installSystemAudioMix, type MixOptions } from './system-audio-mix'

export type MicrophonePermission = PermissionState | 'unsupported'

export interface AudioInput {
  deviceId: string
  label: string
}

/** The raw signal: speech detection and transcription do better without the browser's processing. */
const rawSignal: MediaTrackConstraints = {
  echoCancellation: false,
  noiseSuppression: false,
  autoGainControl: false,
}

// Both are undefined outside a secure context.
const mediaDevices = () => navigator.mediaDevices as MediaDevices | undefined
const permissions = () => navigator.permissions as Permissions | undefined

/** Microphone access and its permission, using standard browser APIs. */
export class BrowserAudioCapture {
  async queryPermission(): Promise<MicrophonePermission> {
    try {
      // Browsers that do not know the 'microphone' permission name reject the query, which counts
      // as unsupported, just like a missing API.
      return (await permissions()?.query({ name: 'microphone' }))?.state ?? 'unsupported'
    } catch {
      return 'unsupported'
    }
  }

  async requestPermission(): Promise<MicrophonePermission> {
    try {
      const stream = await navigator.mediaDevices.getUserMedia({ audio: true })
      // The stream was opened just to make the browser ask. Unless its tracks are stopped, the
      // microphone stays in use.
      for (const track of stream.getTracks()) track.stop()
    } catch {
      // The permission query below shows whether it was denied.
    }
    return this.queryPermission()
  }

  async start({ deviceId }: { deviceId?: string | undefined } = {}): Promise<MediaStream> {
    // With exact, a missing device makes the request fail. A bare deviceId would be a mere
    // preference, and another microphone could be opened unnoticed.
    const audio = deviceId ? { ...rawSignal, deviceId: { exact: deviceId } } : rawSignal
    return navigator.mediaDevices.getUserMedia({ audio })
  }

  stop(stream: MediaStream): void {
    for (const track of stream.getTracks()) track.stop()
  }

  async enumerateInputs(): Promise<AudioInput[]> {
    const devices = (await mediaDevices()?.enumerateDevices()) ?? []
    return devices
      .filter((device) => device.kind === 'audioinput')
      .map(({ deviceId, label }) => ({ deviceId, label }))
  }

  onDevicesChanged(handler: () => void): () => void {
    const devices = mediaDevices()
    // A fresh function per subscription keeps them apart: the same handler can be registered
    // twice, and removing one leaves the other.
    const listener = () => handler()
    devices?.addEventListener('devicechange', listener)
    return () => devices?.removeEventListener('devicechange', listener)
  }

  onPermissionChange(handler: (state: PermissionState) => void): () => void {
    let status: PermissionStatus | undefined
    let removed = false
    const listener = () => {
      if (status) handler(status.state)
    }
    permissions()
      ?.query({ name: 'microphone' })
      .then((found) => {
        // The caller may unsubscribe before the query answers. There is no status to detach from
        // by then, so the flag prevents a listener that nobody could remove.
        if (removed) return
        status = found
        found.addEventListener('change', listener)
      }, nothing)
    return () => {
      removed = true
      status?.removeEventListener('change', listener)
    }
  }
}

/** Adds the OS permissions and system audio, which the desktop host provides. */
export class DesktopAudioCapture extends BrowserAudioCapture {
  private tearDown: (() => void) | null = null

  override async requestPermission(): Promise<MicrophonePermission> {
    const ask = hostMember('recordingApi', 'startSystemAudio')
    if (!ask) return super.requestPermission()
    try {
      // A refusal by the host is final. The browser is asked only if the host lacks this member or
      // its call fails.
      return (await ask()).granted ? 'granted' : 'denied'
    } catch {
      return super.requestPermission()
    }
  }

  async getMicrophonePermission(): Promise<HostPermission> {
    try {
      return (await hostMember('recordingApi', 'getMicrophonePermission')?.()) ?? 'unknown'
    } catch {
      return 'unknown'
    }
  }

  async openMicrophoneSettings(): Promise<void> {
    try {
      await hostMember('recordingApi', 'openMicrophoneSettings')?.()
    } catch (error) {
      console.warn('The microphone settings could not be opened', error)
    }
  }

  async getSystemAudioPermission(): Promise<HostPermission> {
    // Unlike the microphone query above, this one passes a failed host call on to the caller.
    return (await hostMember('recordingApi', 'getSystemAudioPermission')?.()) ?? 'unknown'
  }

  async openSystemAudioSettings(): Promise<void> {
    await hostMember('recordingApi', 'openSystemAudioSettings')?.()
  }

  override async start(
    options: { deviceId?: string | undefined; system?: boolean | undefined } = {},
  ): Promise<MediaStream> {
    // The host's answer is not read, so a refusal still opens the microphone. A rejected call,
    // however, ends the start before that.
    if (options.system) await hostMember('recordingApi', 'startSystemAudio')?.()
    return super.start(options)
  }

  override stop(stream: MediaStream): void {
    // Nothing waits for the host here, and its rejection is swallowed, so the microphone's tracks
    // are stopped without delay.
    void hostMember('recordingApi', 'stopSystemAudio')?.().catch(nothing)
    super.stop(stream)
  }

  /**
   * Makes the page's microphone requests return the microphone mixed with system audio. Returns a function that
   * uninstalls the mix, or undefined if the page has no microphone API.
   */
  installSessionMixing(options: MixOptions = {}): (() => void) | undefined {
    // An earlier mix goes first, or the new one would wrap the already replaced getUserMedia.
    this.teardownSessionMixing()
    const devices = mediaDevices()
    if (typeof devices?.getUserMedia !== 'function') return undefined
    this.tearDown = installSystemAudioMix(devices, options)
    // The same function is stored and handed out, so it can run twice: once by the caller, and
    // again at the next teardown.
    return this.tearDown
  }

  teardownSessionMixing(): void {
    this.tearDown?.()
    this.tearDown = null
  }
}
