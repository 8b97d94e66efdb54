export { NewSessionPage } from './new-session/new-session-page'
export { SessionRoutePage } from './session-route-page'
