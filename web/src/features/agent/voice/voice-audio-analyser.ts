const FFT_SIZE = 256

/** Reports on every animation frame whether a stream is louder than a threshold (0 to 255). */
export class VoiceAudioAnalyser {
  private context: AudioContext | null = null
  private frame = 0

  /** Replaces the analysis that is running, if any. */
  start(stream: MediaStream, threshold: number, onLevel: (isSpeaking: boolean) => void): void {
    this.stop()
    const context = (this.context = new AudioContext())
    const analyser = context.createAnalyser()
    analyser.fftSize = FFT_SIZE
    context.createMediaStreamSource(stream).connect(analyser)
    const bins = new Uint8Array(analyser.frequencyBinCount)
    const measure = () => {
      this.frame = requestAnimationFrame(measure)
      analyser.getByteFrequencyData(bins)
      onLevel(bins.reduce((sum, level) => sum + level, 0) / bins.length > threshold)
    }
    this.frame = requestAnimationFrame(measure)
  }

  stop(): void {
    if (!this.context) return
    cancelAnimationFrame(this.frame)
    this.context.close().catch(() => {})
    this.context = null
  }
}
