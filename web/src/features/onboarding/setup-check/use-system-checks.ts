/*
 * Runs the SDK's compatibility test and turns its results into row statuses. During the first run
 * every change goes through a timer, which paces the rows and lets the cleanup cancel whatever is
 * outstanding. A retry applies its results directly.
 */
import { useEffect, useState } from 'react'
import { getSDK } from '@/features/recording/engine'
import {
  checkIdForTestType,
  SETUP_CHECKS,
  type CheckId,
  type CheckStatus,
  type SetupCheck,
} from './setup-checks'

const TIME_LIMIT_MS = 12_000
/**
 * The position sets the earliest display time after mounting: 800 ms for `internet`, 1200, 1600,
 * then 2000 ms for `network`.
 */
const ALL_IDS = SETUP_CHECKS.map(({ id }) => id)

/** The rows complete one after the other, even when all results arrive at once. */
const earliestDisplayMs = (id: CheckId) => 800 + 400 * ALL_IDS.indexOf(id)

function runTest(onResult: (id: CheckId, status: CheckStatus) => void): Promise<unknown> {
  // Any status but `success` counts as failed, and types without a row are dropped.
  return getSDK().runSystemCompatibilityTest(({ test_type, status }) => {
    const id = checkIdForTestType(test_type)
    if (id) onResult(id, status === 'success' ? 'passed' : 'failed')
  })
}

/**
 * Returns an updater, so it works on the latest rows when a timer fires. `only` restricts it to
 * rows currently in that status.
 */
const withStatus = (ids: CheckId[], status: CheckStatus, only?: CheckStatus) => (checks: SetupCheck[]) =>
  checks.map((check) =>
    ids.includes(check.id) && (!only || check.status === only) ? { ...check, status } : check,
  )

/** Runs the background checks once per mount. */
export function useSystemChecks() {
  const [checks, setChecks] = useState<SetupCheck[]>(
    SETUP_CHECKS.map((check) => ({ ...check, status: 'pending' })),
  )

  useEffect(() => {
    const startedAt = Date.now()
    const timers: ReturnType<typeof setTimeout>[] = []
    let isLeft = false
    const later = (ms: number, change: (checks: SetupCheck[]) => SetupCheck[]) => {
      if (!isLeft) timers.push(setTimeout(setChecks, ms, change))
    }
    // Touches only running rows, so passed ones survive the time limit or a rejected test. Results
    // are applied without that restriction, so a late one still replaces a failure.
    const failRunning = withStatus(ALL_IDS, 'failed', 'running')

    later(0, withStatus(ALL_IDS, 'running'))
    later(TIME_LIMIT_MS, failRunning)
    runTest((id, status) =>
      later(Math.max(0, startedAt + earliestDisplayMs(id) - Date.now()), withStatus([id], status)),
    ).catch(() => later(0, failRunning))
    return () => {
      isLeft = true
      timers.forEach(clearTimeout)
    }
  }, [])

  const failedIds = checks.filter(({ status }) => status === 'failed').map(({ id }) => id)

  function retryFailedChecks(): void {
    if (!failedIds.length) return
    setChecks(withStatus(failedIds, 'running'))
    // The whole test runs again, but results for rows that had not failed are ignored.
    runTest((id, status) => failedIds.includes(id) && setChecks(withStatus([id], status))).catch(() =>
      setChecks(withStatus(failedIds, 'failed', 'running')),
    )
  }

  return {
    checks,
    allChecksDone: checks.every(({ status }) => status === 'passed' || status === 'failed'),
    hasFailures: failedIds.length > 0,
    retryFailedChecks,
  }
}
