export { AppShell } from './app-shell'
export { useHostCommands } from './use-host-commands'
