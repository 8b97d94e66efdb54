/** Exposes the one channel that the prompt page needs. */
import { contextBridge, ipcRenderer } from 'electron'
import type { NotificationPromptAction } from '../bridge/contract.ts'

contextBridge.exposeInMainWorld('notificationPrompt', {
  answer: (action: NotificationPromptAction) => ipcRenderer.send('notification-prompt:action', action),
})
