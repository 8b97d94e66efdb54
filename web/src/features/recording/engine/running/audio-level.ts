type AudioFrame = Float32Array | Int16Array | readonly number[]

const INT16_FULL_SCALE = 32_767

/** How loud a frame is, from 0 to 1. The square root keeps quiet speech visible. */
export function audioLevel(frame: AudioFrame): number {
  let peak = 0
  for (const sample of frame) peak = Math.max(peak, Math.abs(sample))
  const isNormalised = frame instanceof Float32Array || peak <= 1.0001
  const level = Math.min(1, peak / (isNormalised ? 1 : INT16_FULL_SCALE))
  return Math.min(1, 1.5 * Math.sqrt(level))
}
