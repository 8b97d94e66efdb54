export { NewSessionPage } from './new-session/new-session-page'
export { SessionRoutePage } from './page/session-route-page'
