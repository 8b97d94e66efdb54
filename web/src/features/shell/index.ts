export { AppShell } from './app-shell'
export { hasPendingUnlink } from './pending-unlinks'
