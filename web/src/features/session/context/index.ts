export { movePreparation } from './move-preparation'
export { prependToContext } from './prepend-to-context'
