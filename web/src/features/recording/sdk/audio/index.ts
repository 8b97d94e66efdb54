import type { RecorderFactories } from '../contracts'
import { ChunkedRecorder } from './chunked-recorder'
import { SingleRecorder } from './single-recorder'
import { loadSpeechModel } from './speech-model'

export const recorderFactories: RecorderFactories = {
  chunked: (parts) => new ChunkedRecorder(parts),
  single: (parts) => new SingleRecorder(parts),
}

/** Loads ahead what a recording needs, so that it begins at once. A failure shows at the start of the recording. */
export function prepareRecorders(): void {
  loadSpeechModel().catch(() => {})
}
