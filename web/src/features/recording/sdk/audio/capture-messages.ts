/** The messages between the page and the worklet that captures the microphone. */
export type CaptureCommand = 'start' | 'pause' | 'end'
export type CaptureMessage = { frame: Float32Array } | 'done'
