export { resetCacheBuster, withCacheBuster } from './cache-buster'
export { broadcastPrintConfigUpdated, onPrintConfigUpdated } from './print-config-notice'
