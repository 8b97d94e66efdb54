import { provideUserConfigSources } from '@/core/user-config'
import { onPrintConfigUpdated } from './print-config-notice'

provideUserConfigSources({ onPrintConfigUpdated })

export { resetCacheBuster, withCacheBuster } from './cache-buster'
export { broadcastPrintConfigUpdated, onPrintConfigUpdated } from './print-config-notice'
