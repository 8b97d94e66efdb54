/*
 * Supplies the setup check with microphone permission, the list of inputs and live sound levels.
 * The inputs and levels wait for an `enabled` flag, which the caller derives from the permission.
 * Sound flows from a capture stream through a Web Audio analyser into one value per bar on each
 * animation frame, and the effect's cleanup releases the stream and the audio context.
 */
import { useEffect, useState } from 'react'
import { onPageReturn } from '@/core/page-return'
import { getPlatform, type AudioInput, type MicrophonePermission } from '@/core/platform'
import { useMicrophonePermission } from '@/features/recording/engine'

/** Requests microphone access unless `skip` is set, then tracks the permission. */
export function useSetupMicPermission({ skip }: { skip: boolean }) {
  const [status, setStatus] = useState<MicrophonePermission | 'unknown'>(skip ? 'granted' : 'unknown')
  const { checkMicrophonePermission } = useMicrophonePermission({ screen_name: 'onboarding' })

  useEffect(() => {
    const { audioCapture } = getPlatform()
    // A permission query can finish after the effect is cleaned up, and this flag drops its
    // result.
    let isLeft = false
    const read = async () => {
      const permission = await audioCapture.queryPermission()
      if (!isLeft) setStatus(permission)
    }
    // `skip` bypasses the request but not the read that follows, so `status` can still change from
    // its initial `granted`. `isGranted` stays true regardless.
    void Promise.resolve(skip || checkMicrophonePermission()).then(read)
    // A change in the system's settings is not announced.
    const stops = [audioCapture.onPermissionChange(setStatus), onPageReturn(() => void read())]
    return () => {
      isLeft = true
      for (const stop of stops) stop()
    }
  }, [skip, checkMicrophonePermission])

  return { status, isGranted: skip || status === 'granted' }
}

export function useAudioInputs({ enabled }: { enabled: boolean }) {
  const [inputs, setInputs] = useState<AudioInput[]>([])
  const [chosenId, setSelectedDeviceId] = useState('')

  useEffect(() => {
    if (!enabled) return
    getPlatform()
      .audioCapture.enumerateInputs()
      .then(
        (found) => setInputs(found.filter(({ deviceId }) => deviceId)),
        () => {},
      )
  }, [enabled])

  // The first input counts as selected until the user picks one, and the id is empty while no
  // input is known.
  return { inputs, selectedDeviceId: chosenId || (inputs[0]?.deviceId ?? ''), setSelectedDeviceId }
}

/** The mean magnitude of each bar's share of the frequency bins, from 0 to 1. */
function barLevels(bins: Uint8Array, barCount: number): number[] {
  // With 128 bins and 11 bars each bar takes 11 bins, and the last 7 are ignored. The minimum of 1
  // covers having fewer bins than bars.
  const perBar = Math.max(1, Math.floor(bins.length / barCount))
  return Array.from({ length: barCount }, (_, bar) => {
    const share = bins.subarray(bar * perBar, (bar + 1) * perBar)
    // An empty share gives 0 here, where dividing by its length would give NaN.
    return share.length && share.reduce((sum, magnitude) => sum + magnitude, 0) / share.length / 255
  })
}

/** Calls back on every frame until the returned function is called. */
function analyse(stream: MediaStream, onBins: (bins: Uint8Array) => void): () => void {
  const context = new AudioContext()
  context.resume().catch(() => {})
  const analyser = new AnalyserNode(context, { fftSize: 256 })
  const source = context.createMediaStreamSource(stream)
  source.connect(analyser)
  const bins = new Uint8Array(analyser.frequencyBinCount)
  // `frame` is replaced on every pass, so the cleanup cancels the request that is pending at that
  // moment. The same `bins` array is refilled each time, so a callback must not keep it.
  let frame = requestAnimationFrame(function read() {
    analyser.getByteFrequencyData(bins)
    onBins(bins)
    frame = requestAnimationFrame(read)
  })
  return () => {
    cancelAnimationFrame(frame)
    source.disconnect()
    context.close().catch(() => {})
  }
}

export function useMicLevels({
  enabled,
  deviceId,
  barCount,
}: {
  enabled: boolean
  deviceId: string
  barCount: number
}) {
  const [levels, setLevels] = useState<number[] | null>(null)

  useEffect(() => {
    if (!enabled) return undefined
    const { audioCapture } = getPlatform()
    const capture = audioCapture.start({ deviceId })
    let isStopped = false
    let stopAnalysis = () => {}
    capture
      .then((stream) => {
        // If the cleanup came first, no analysis starts on the late stream.
        if (!isStopped) stopAnalysis = analyse(stream, (bins) => setLevels(barLevels(bins, barCount)))
      })
      // The meter stays dark.
      .catch(() => {})
    return () => {
      isStopped = true
      stopAnalysis()
      // Waiting on the promise also stops a stream that arrives only after the cleanup, which
      // would otherwise keep the microphone open.
      capture.then((stream) => audioCapture.stop(stream)).catch(() => {})
      setLevels(null)
    }
  }, [enabled, deviceId, barCount])

  return levels ?? Array.from({ length: barCount }, () => 0)
}
