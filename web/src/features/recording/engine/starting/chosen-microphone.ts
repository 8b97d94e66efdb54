import { parseJson } from '@common/parse-json.ts'
import { getStorage, type AudioInput } from '@/core/platform'
import { useAppStore } from '@/core/store'

/** Kept on this computer, since the store lasts only until the program is closed. */
const CHOSEN_KEY = 'nalvoscribe.microphone'

export function chooseMicrophone(microphone: AudioInput): void {
  getStorage().local.set(CHOSEN_KEY, JSON.stringify(microphone))
  useAppStore.getState().setSelectedMicrophone(microphone)
}

/** Also known before a page has listed the microphones: a queue card may start the first recording. */
export const chosenMicrophone = () =>
  useAppStore.getState().selectedMicrophone ??
  (parseJson(getStorage().local.get(CHOSEN_KEY) ?? '') as AudioInput | null)
