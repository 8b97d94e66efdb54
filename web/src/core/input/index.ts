// What guards the doctor's keys and pointer against what they did not mean.

/** Enter and Escape that choose a word of an input method reach nothing else. */
export { leaveKeysToComposition } from './composition-keys'
/** A held Enter presses a control only once. */
export { ignoreHeldKeys } from './held-keys'
/** A double click presses a control only once, unless it is marked `data-repeats`. */
export { ignoreSecondClicks } from './second-clicks'
/** What appears by itself waits until the pointer rests, since it moves the lines below it. */
export { pointerRest, useAtRest } from './pointer-rest'
/** A list's highlight follows the pointer only if it was moved on purpose. */
export { showCurrentRow, useMeantMove } from './use-meant-move'
/** A tab or page opens by itself only while the caret is in no field of the open tab. */
export { isCaretInTab, isInTextField } from './text-field'
/** What is typed before a new note exists goes into that note. */
export { hasTypedAhead, isTypingAhead, takeTypedAhead, typeAhead } from './typing-ahead'
/** The keyboard keeps its place when the focused control goes. */
export { focusMainContent, useFocusRecovery } from './use-focus-recovery'
/** A closed dialog returns the focus to what opened it. */
export { useReturnFocus } from './use-return-focus'
/** A button that acts on the press leaves the focus where it is. */
export { pressHandlers } from './press-handlers'
/** Whether a key press is for a recording shortcut, or for the settings that change it. */
export { holdsRecordingKey } from './recording-key'
export { isCapturingShortcut, setCapturingShortcut } from './shortcut-capture'
