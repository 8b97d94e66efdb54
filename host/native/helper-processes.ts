import { execFile, spawn, spawnSync, type ChildProcessWithoutNullStreams } from 'node:child_process'
import { dirname } from 'node:path'
import type { WriteLog } from '../contracts.ts'
import { windowsImage } from './helper-files.ts'

const toolOptions = { encoding: 'utf8', timeout: 5000, windowsHide: true } as const

export type SpawnHelper = (executable: string, args: readonly string[]) => ChildProcessWithoutNullStreams

export const spawnHelper: SpawnHelper = (executable, args) =>
  spawn(executable, args, { cwd: dirname(executable), stdio: 'pipe', windowsHide: true })

/** These two block for a moment: at the program's end nothing else would run any more. */
export function listWindowsHelperPids(writeOverlayLog: WriteLog): number[] {
  const filter = ['/FI', `IMAGENAME eq ${windowsImage}`, '/FO', 'CSV', '/NH']
  const { stdout, error } = spawnSync('tasklist', filter, toolOptions)
  if (error) writeOverlayLog('failed to list overlay processes', { error: error.message })
  return error ? [] : readPids(stdout)
}

function readPids(list: string): number[] {
  return list
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line && !line.startsWith('INFO:'))
    .map((line) => Array.from(line.matchAll(/"([^"]*)"/g), ([, field]) => field!))
    .map(([, pid]) => Number(pid?.replaceAll(',', '')))
    .filter((pid) => Number.isFinite(pid) && pid > 0)
}

export function terminateProcesses(pids: readonly number[], writeOverlayLog: WriteLog): void {
  for (const pid of pids) {
    const { error } = spawnSync('taskkill', ['/PID', String(pid), '/F'], toolOptions)
    if (error) writeOverlayLog('failed to terminate stale overlay process', { pid, error: error.message })
  }
}

/** Ends what runs from this executable on macOS; whether there was anything is of no interest. */
export function killHelperProcessesByPath(executable: string): Promise<void> {
  const pattern = `^${executable.replaceAll(/[\\^$.*+?()[\]{}|]/g, '\\$&')}`
  return new Promise((done) => execFile('pkill', ['-f', pattern], () => done()))
}
