import { setUnsentAudioCheck } from '@/core/request'
import { provideUserConfigSources } from '@/core/user-config'
import { readUserConfig } from './read-user-config'
import { hasUnsentAudio } from './unsent-audio'

provideUserConfigSources({ readUserConfig })
setUnsentAudioCheck(hasUnsentAudio)

export {
  CONSULTATION_MODES,
  DEFAULT_TEMPLATES,
  INPUT_LANGUAGES,
  MODEL_TYPES,
  OUTPUT_LANGUAGES,
  scribeConfigQueryKey,
  useScribeConfig,
} from '@/core/user-config'
export { SPECIALTIES } from './specialties'
export { ensureContextDocument, findContextDocument } from './context-document'
export { setLastSavedAt, withLastSavedAt } from './last-saved'
export { useMicrophonePermission } from './microphone-permission'
export { isPartnerAgentSource, seedPartnerContext } from './partner-summary'
export { isRecordingEndable } from './recording-phase'
export { scribeService } from './scribe-service'
export { configureSDK, DEFAULT_SDK_CONFIG, getSDK, type SDKConfig } from './sdk-provider'
export { splitSessionDocuments, type ServerDocument } from './session-documents'
export { getLatestSessionId, isRecentlyLoaded, loadSessionDetails } from './session-loader'
export { hasUnsentAudio } from './unsent-audio'
export type { ScribeClient, ScribeClientResponse, TemplateListEntry } from '../client'
