export { PrintSettingsPage } from './print-settings-page'
