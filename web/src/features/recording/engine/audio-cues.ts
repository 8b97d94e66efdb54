import { useAppStore } from '@/core/store'

/** Tells the doctor by ear what the recording does. Resuming sounds like pausing. */
export function playAudioCue(cue: 'start' | 'pause' | 'end'): void {
  if (!useAppStore.getState().playAudioCues) return
  // A recording must not depend on its sound.
  new Audio(`/audio/${cue}.mp3`).play().catch(() => {})
}
