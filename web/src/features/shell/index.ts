export { AppShell } from './app-shell'
export { hasPendingUnlink } from './pending-unlinks'
export { useHostCommands } from './use-host-commands'
