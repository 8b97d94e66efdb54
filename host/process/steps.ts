import type { Reporting } from '../contracts.ts'

/** What happens, by name, in the order in which it stands there. */
export type Steps = Record<string, () => unknown>

/**
 * Runs every step; what a step does in the background is not waited for. A step that fails, at once or later, is
 * reported, and the next ones run all the same.
 */
export function runSteps(stage: string, steps: Steps, reporting: Reporting): void {
  for (const [step, run] of Object.entries(steps)) {
    const failed = (error: unknown) =>
      reporting.reportError(error, { domain: 'crash', component: stage, extra: { step } })
    try {
      const result = run()
      if (result instanceof Promise) result.catch(failed)
    } catch (error) {
      failed(error)
    }
  }
}
