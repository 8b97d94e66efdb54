/*
 * Draws the sound level of the running dictation as moving bars. It samples the recording stream
 * on a timer and hands a sliding window of levels to the bars.
 */
import { useCallback } from 'react'
import { audioLevel } from '@/features/recording/engine'
import { WaveformBars } from '@/features/recording/ui'
import { useVantri } from '../../binding'

const FFT_SIZE = 1024
const READ_EVERY_MS = 80
/**
 * At one reading every 80 ms this keeps the last 19.2 seconds.
 */
const KEPT_LEVELS = 240

/** Reports the latest levels of a stream until the returned function is called. */
function followLevels(stream: MediaStream | null, listener: (levels: readonly number[]) => void): () => void {
  let levels: number[] = []
  // Reports an empty list first, so levels of an earlier stream do not linger.
  listener(levels)
  if (!stream || typeof AudioContext === 'undefined') return () => {}

  const context = new AudioContext()
  if (context.state === 'suspended') context.resume().catch(() => {})
  const source = context.createMediaStreamSource(stream)
  const analyser = new AnalyserNode(context, { fftSize: FFT_SIZE })
  source.connect(analyser)
  const samples = new Float32Array(FFT_SIZE)
  const timer = setInterval(() => {
    analyser.getFloatTimeDomainData(samples)
    // Builds a new array each time, so a list already handed out is not changed.
    levels = [...levels, audioLevel(samples)].slice(-KEPT_LEVELS)
    listener(levels)
  }, READ_EVERY_MS)
  return () => {
    // Frees only what was created here; the tracks of the stream keep running.
    clearInterval(timer)
    source.disconnect()
    context.close().catch(() => {})
  }
}

/** The levels go straight to the bars, so the chat is not re-rendered for them. */
export function DictationWaveform() {
  const stream = useVantri((state) => state.recordingStream)
  const subscribe = useCallback(
    (listener: (levels: readonly number[]) => void) => followLevels(stream, listener),
    [stream],
  )
  return <WaveformBars subscribe={subscribe} fillWidth idleDots maxHeightPx={16} />
}
