export { tellDoctor, type Message } from './tell-doctor'
