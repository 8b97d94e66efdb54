import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Reporting, WriteLog } from '../contracts.ts'
import type { HostEnvironment } from '../environment.ts'
import { findMacHelperBundle, macHelperCandidates, macHelperExecutable } from './helper-files.ts'
import { killHelperProcessesByPath, spawnHelper, type SpawnHelper } from './helper-processes.ts'
import type { OwnerPidFile } from './owner-pid-file.ts'
import { verifyMacHelperSigner } from './signer.ts'

const maxRestarts = 3
const restartWindowMs = 60_000
const restartDelayMs = 1000

export interface HelperOptions {
  environment: HostEnvironment
  reporting: Reporting
  writeOverlayLog: WriteLog
  /** Receives each helper process as it starts. */
  spawned: (helper: ChildProcessWithoutNullStreams) => void
  spawn?: SpawnHelper
}

/** Runs the helper on macOS, and restarts it if it exits, at most three times a minute. */
export function createMacHelper(options: HelperOptions & { ownerPidFile: OwnerPidFile }) {
  const { environment, reporting, writeOverlayLog, ownerPidFile, spawned, spawn = spawnHelper } = options
  const { platform, folders } = environment
  let helper: ChildProcessWithoutNullStreams | null = null
  let spawnPending = false
  let stopRequested = false
  let restarts = 0
  let restartWindowStart = 0
  let restartTimer: NodeJS.Timeout | undefined

  async function launchMacHelper(): Promise<void> {
    if (platform !== 'darwin' || spawnPending || (helper && !helper.killed)) return
    stopRequested = false
    clearTimeout(restartTimer)
    ownerPidFile.writeOwnerPidFile()
    const executable = resolveMacHelperExecutable()
    if (!executable) {
      console.error('Failed to open overlay pill: helper executable not found')
      return
    }
    spawnPending = true
    try {
      if (!(await verifyMacHelperSigner(environment, executable))) {
        console.error('Failed to open overlay pill: helper signature validation failed')
        return
      }
      await killHelperProcessesByPath(executable)
    } finally {
      spawnPending = false
    }
    if (!stopRequested) start(executable)
  }

  function resolveMacHelperExecutable(): string | null {
    const bundle = findMacHelperBundle(environment)
    if (!bundle) {
      console.error('helper app bundle not found in candidate paths', {
        candidates: macHelperCandidates(environment),
        workingFolder: process.cwd(),
        appFolder: folders.app,
        resourcesFolder: folders.resources,
      })
      return null
    }
    const executable = macHelperExecutable(bundle)
    if (existsSync(executable)) return executable
    console.error('helper executable missing inside helper app', { bundle, executable })
    return null
  }

  function start(executable: string): void {
    const started = spawn(executable, [
      '--bridge-stdio',
      `--localstore=${join(folders.userData, 'localstore')}`,
    ])
    helper = started
    started.stderr?.setEncoding('utf8').on('data', logDiagnostics)
    started.on('error', (error) => {
      if (helper === started) helper = null
      reporting.reportEvent('native_helper_crashed', { platform, error: error.message })
      reporting.reportError(error, { domain: 'infra', component: 'native_helper', extra: { platform } })
    })
    started.on('exit', (code, signal) => {
      if (helper !== started) return
      helper = null
      if (stopRequested) return
      reporting.reportError(new Error(`Native helper exited: code=${code} signal=${signal}`), {
        domain: 'infra',
        component: 'native_helper',
        extra: { platform, code, signal },
      })
      scheduleMacHelperRestart({ code, signal })
    })
    try {
      spawned(started)
    } catch (error) {
      console.error('Mac overlay child-spawned hook threw', error)
    }
  }

  function logDiagnostics(chunk: string): void {
    const text = chunk.trimEnd()
    if (!text) return
    console.error('[MacHelper stderr]', text)
    if (/recorder:|audio:|local store/.test(text)) writeOverlayLog('mac helper stderr', { text })
  }

  function scheduleMacHelperRestart(end: { code: number | null; signal: string | null }): void {
    if (Date.now() - restartWindowStart > restartWindowMs) {
      restartWindowStart = Date.now()
      restarts = 0
    }
    if (restarts >= maxRestarts) {
      writeOverlayLog('mac overlay restart limit reached', end)
      reporting.reportEvent('native_helper_restart_exhausted', { platform, ...end })
      return
    }
    restarts++
    const delayMs = restartDelayMs * restarts
    writeOverlayLog('scheduling mac overlay restart', { ...end, attempt: restarts, delayMs })
    clearTimeout(restartTimer)
    restartTimer = setTimeout(() => {
      if (!stopRequested) void launchMacHelper()
    }, delayMs)
  }

  function stopMacHelper(): void {
    if (platform !== 'darwin') return
    stopRequested = true
    clearTimeout(restartTimer)
    ownerPidFile.removeOwnerPidFile()
    helper?.kill('SIGTERM')
    helper = null
    const bundle = findMacHelperBundle(environment)
    if (bundle) void killHelperProcessesByPath(macHelperExecutable(bundle))
  }

  function checkMacHelperBundle(): void {
    if (platform === 'darwin' && !findMacHelperBundle(environment))
      console.error('The native helper is missing from this installation')
  }

  return { launchMacHelper, stopMacHelper, checkMacHelperBundle }
}
