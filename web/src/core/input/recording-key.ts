const isMac = navigator.platform.toUpperCase().includes('MAC')

/** Whether the key that the recording shortcuts begin with is held: Alt, or Ctrl on a Mac. */
export const holdsRecordingKey = ({ altKey, ctrlKey }: KeyboardEvent) => (isMac ? ctrlKey : altKey)
