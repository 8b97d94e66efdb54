import type { Reporting } from '../contracts.ts'

/** Named steps, run in insertion order. */
export type Steps = Record<string, () => unknown>

/**
 * Runs every step without awaiting it. A step that throws or rejects is reported, and the remaining steps still run.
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
