// Placeholders for a tab that has nothing to show yet. Does not import the editor.

export { AnalysingAnimation } from './analysing-animation'
export { ErrorStateActions, type ErrorAction } from './error-state-actions'
export {
  ErrorStateIcon,
  ErrorStatePanel,
  noteGenerationFailedState,
  type ErrorState,
} from './error-state-panel'
export { ProcessingSteps, StatusPanel, type ProcessingStep } from './status-panel'
export { StillThereIllustration } from './still-there-illustration'
