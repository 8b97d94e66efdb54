export { A4Preview } from './a4-preview'
export { fetchImageAsDataUrl } from './image-utils'
export { parsePrintLayout } from './stored-layout'
