let isWaiting = false

/** Call with true while the settings wait for the doctor to press a new shortcut. */
export const setCapturingShortcut = (next: boolean) => void (isWaiting = next)

/** Whether a press is meant for the settings: a shortcut that is in force must not start a recording then. */
export const isCapturingShortcut = () => isWaiting && document.hasFocus()
