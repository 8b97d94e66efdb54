export { AppShell } from './app-shell'
export { hasPendingUnlink } from './pending-session-unlinks'
export { useHostCommands } from './use-host-commands'
