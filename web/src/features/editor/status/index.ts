// What stands in a tab's place while it has nothing to show. Loads no editor.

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
