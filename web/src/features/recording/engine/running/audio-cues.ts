import { useAppStore } from '@/core/store'

/** Plays a recording cue, if cues are on. Resuming uses the pause cue. */
export function playAudioCue(cue: 'start' | 'pause' | 'end'): void {
  if (!useAppStore.getState().playAudioCues) return
  // Failing to play a cue must not affect the recording.
  new Audio(`/audio/${cue}.mp3`).play().catch(() => {})
}
