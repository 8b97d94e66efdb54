export { SessionRoutePage } from './session-route-page'
export { SessionScreen } from './session-screen'
