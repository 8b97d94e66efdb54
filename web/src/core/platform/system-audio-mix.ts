import { withTimeLimit } from '@common/time-limit.ts'
import { keepAudioRunning } from '../keep-audio-running'
import { replaceMicrophone } from '../replace-microphone'
import { hostMember } from './bridge'

/** macOS may never answer, and the recording waits for the mix. The recordings after that wait less long. */
const answerWithinMs = () => (isUnanswered ? 1000 : 3000)
let isUnanswered = false

const stopTracks = (stream: MediaStream) => stream.getTracks().forEach((track) => track.stop())

/** The streams and the audio context of a mix. Anything added after the teardown is closed immediately. */
class MixResources {
  ended = false
  private readonly closers: (() => void)[] = []

  keep<T>(resource: T, close: (resource: T) => void): T {
    if (this.ended) {
      close(resource)
      throw new Error('The mix was taken down while it was being built')
    }
    this.closers.push(() => close(resource))
    return resource
  }

  closeAll(): void {
    this.ended = true
    for (const close of this.closers.splice(0)) close()
  }
}

type AudioConstraints = MediaStreamConstraints['audio']

export interface MixOptions {
  deviceId?: string | undefined
  /** Called once if only the microphone can be recorded, at the start or from some moment on. */
  onError?: ((error: unknown) => void) | undefined
  /** Called when the microphone is gone and no other can be opened, and when one is back. */
  onMicrophoneChange?: ((isConnected: boolean) => void) | undefined
}

/**
 * Until the returned function is called, every audio-only `getUserMedia` call returns the microphone mixed with system
 * audio. Each caller gets its own tracks, so stopping them leaves the mix running for the others.
 */
export function installSystemAudioMix(devices: MediaDevices, options: MixOptions): () => void {
  const { deviceId, onError, onMicrophoneChange = () => {} } = options
  // oxlint-disable-next-line typescript/unbound-method -- it is always called on its owner
  const pageRequest = devices.getUserMedia
  const requestPlainly = (constraints?: MediaStreamConstraints) => pageRequest.call(devices, constraints)
  const resources = new MixResources()
  let mix: Promise<MediaStream | null> | null = null
  let tornDown = false
  let failureReported = false

  const reportFailure = (error: unknown) => {
    if (tornDown || failureReported) return
    failureReported = true
    onError?.(error)
  }

  const build = async (requested: AudioConstraints) => {
    try {
      const open = (audio: AudioConstraints) => requestPlainly({ audio, video: false })
      const chosen = deviceId ? { deviceId: { exact: deviceId } } : (requested ?? true)
      // Without the chosen microphone, the other side of a call must still be recorded
      const microphone = resources.keep(await open(chosen).catch(() => open(true)), stopTracks)
      const systemAudio = await openSystemAudio(devices, resources)
      const reportEnd = () => reportFailure(new Error('System audio stopped'))
      systemAudio.addEventListener('ended', reportEnd)
      systemAudio.addEventListener('mute', reportEnd)
      if (systemAudio.muted) reportEnd()
      return mixWithMicrophone(systemAudio, microphone, resources, () =>
        replaceMicrophone({
          open: () => requestPlainly({ audio: true }),
          isNeeded: () => !resources.ended,
          onChange: onMicrophoneChange,
        }),
      )
    } catch (error) {
      resources.closeAll()
      reportFailure(error)
      return null
    }
  }

  devices.getUserMedia = async (constraints) => {
    const audioOnly = (!constraints || (constraints.audio ?? true)) && !constraints?.video
    if (!audioOnly) return requestPlainly(constraints)
    mix ??= build(constraints?.audio)
    const mixed = await mix
    if (tornDown) throw new DOMException('The recording ended before its microphone was open', 'AbortError')
    if (!mixed) return requestPlainly(constraints)
    return resources.keep(mixed.clone(), stopTracks)
  }

  return () => {
    if (tornDown) return
    tornDown = true
    devices.getUserMedia = pageRequest
    resources.closeAll()
  }
}

async function openSystemAudio(devices: MediaDevices, resources: MixResources): Promise<MediaStreamTrack> {
  const stream = await withTimeLimit(answerWithinMs(), async () => {
    isUnanswered = true
    // The host also stands in for the click that Chromium requires: a shortcut may have started the recording.
    await hostMember('recordingApi', 'startSystemAudio')?.()
    const request = devices.getDisplayMedia({ video: false, audio: true })
    return resources.keep(await request.finally(() => (isUnanswered = false)), stopTracks)
  })
  const [track] = stream.getAudioTracks()
  if (!track || track.readyState === 'ended') throw new Error('System audio capture was not granted')
  return track
}

function mixWithMicrophone(
  systemTrack: MediaStreamTrack,
  microphone: MediaStream,
  resources: MixResources,
  openAnotherMicrophone: () => Promise<MediaStream | null>,
): MediaStream {
  const context = resources.keep(new AudioContext(), (open) => void open.close())
  keepAudioRunning(context)
  const mixed = context.createMediaStreamDestination()
  const connect = (stream: MediaStream, volume: number) => {
    const gain = context.createGain()
    gain.gain.value = volume
    context.createMediaStreamSource(stream).connect(gain).connect(mixed)
  }

  /** The mix would continue silently after its microphone is unplugged, so callers can't notice and switch. */
  const connectMicrophone = (stream: MediaStream) => {
    connect(stream, 1)
    stream.getAudioTracks()[0]?.addEventListener('ended', () => void reconnect())
  }
  const reconnect = async () => {
    const next = await openAnotherMicrophone()
    if (next && !resources.ended) connectMicrophone(resources.keep(next, stopTracks))
    else if (next) stopTracks(next)
  }

  connectMicrophone(microphone)
  connect(new MediaStream([systemTrack]), 0.9)
  return resources.keep(mixed.stream, stopTracks)
}
