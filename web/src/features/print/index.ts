export { printedImageUrl, renewReplacedImages, resetCacheBuster, withCacheBuster } from './cache-buster'
export { readFileAsDataUrl, shrinkForPaper } from './layout/image-utils'
export { broadcastPrintConfigUpdated, onPrintConfigUpdated } from './print-config-notice'
export { useCompactPrint } from './use-compact-print'
