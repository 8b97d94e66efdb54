export { prependToContext } from './prepend-to-context'
