import type { RecorderFactories } from '../contracts'
import { ChunkedRecorder } from './chunked-recorder'
import { SingleRecorder } from './single-recorder'
import { loadSpeechModel } from './speech-model'

export const recorderFactories: RecorderFactories = {
  chunked: (parts) => new ChunkedRecorder(parts),
  single: (parts) => new SingleRecorder(parts),
}

/**
 * Preloads what a recording needs, so that it starts immediately. A failure surfaces when the recording
 * starts.
 */
export function prepareRecorders(): void {
  loadSpeechModel().catch(() => {})
}
