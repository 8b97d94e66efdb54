export { RxAutoSendWatcher } from './rx-auto-send-watcher'
