import { execFile, spawn, spawnSync, type ChildProcessWithoutNullStreams } from 'node:child_process'
import { dirname } from 'node:path'
import type { WriteLog } from '../contracts.ts'
import { windowsImage } from './helper-files.ts'

const toolOptions = { encoding: 'utf8', timeout: 5000, windowsHide: true } as const

export type SpawnHelper = (executable: string, args: readonly string[]) => ChildProcessWithoutNullStreams

export const spawnHelper: SpawnHelper = (executable, args) =>
  spawn(executable, args, { cwd: dirname(executable), stdio: 'pipe', windowsHide: true })

const listArguments = ['/FI', `IMAGENAME eq ${windowsImage}`, '/FO', 'CSV', '/NH']
const killArguments = (pid: number) => ['/PID', String(pid), '/F']

/** Kills the Windows helper processes left over from an earlier run. */
export async function endWindowsHelpers(writeOverlayLog: WriteLog): Promise<void> {
  const pids = await listWindowsHelperPids(writeOverlayLog)
  if (!pids.length) return
  writeOverlayLog('killing orphan overlay helpers before spawn', { pids })
  await terminateProcesses(pids, writeOverlayLog)
}

/** The synchronous variant, for when the helpers must be gone before anything else happens, such as at exit. */
export function endWindowsHelpersNow(writeOverlayLog: WriteLog): number[] {
  const pids = readPids(runNow('tasklist', listArguments, listFailed(writeOverlayLog)))
  for (const pid of pids) runNow('taskkill', killArguments(pid), terminateFailed(writeOverlayLog, pid))
  return pids
}

async function listWindowsHelperPids(writeOverlayLog: WriteLog): Promise<number[]> {
  return readPids(await run('tasklist', listArguments, listFailed(writeOverlayLog)))
}

async function terminateProcesses(pids: number[], writeOverlayLog: WriteLog): Promise<void> {
  await Promise.all(
    pids.map((pid) => run('taskkill', killArguments(pid), terminateFailed(writeOverlayLog, pid))),
  )
}

type Failed = (error: string) => void

const listFailed =
  (writeOverlayLog: WriteLog): Failed =>
  (error) =>
    writeOverlayLog('failed to list overlay processes', { error })

const terminateFailed =
  (writeOverlayLog: WriteLog, pid: number): Failed =>
  (error) =>
    writeOverlayLog('failed to terminate stale overlay process', { pid, error })

/** Only a failure to run the tool is an error. A non-zero exit code just means that no process matched. */
function runNow(tool: string, args: string[], failed: Failed): string {
  const { stdout, error } = spawnSync(tool, args, toolOptions)
  if (error) failed(error.message)
  return error ? '' : stdout
}

function run(tool: string, args: string[], failed: Failed): Promise<string> {
  return new Promise((done) =>
    execFile(tool, args, toolOptions, (error, stdout) => {
      if (error && typeof error.code !== 'number') failed(error.message)
      done(stdout)
    }),
  )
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

/** Kills any macOS processes that run this executable. */
export function killHelperProcessesByPath(executable: string): Promise<void> {
  const pattern = `^${executable.replaceAll(/[\\^$.*+?()[\]{}|]/g, '\\$&')}`
  return new Promise((done) => execFile('pkill', ['-f', pattern], () => done()))
}
