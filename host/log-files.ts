import { appendFileSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../common/is-record.ts'
import type { Reporting, WriteLog } from './contracts.ts'

interface LogFileOptions {
  folder: string
  /** Such as "updater.log". */
  name: string
  /** Lines are also recorded as breadcrumbs of this category. */
  breadcrumbs?: { reporting: Reporting; category: string }
  /** Lines are also printed to the console. */
  echo?: boolean
}

/**
 * An append-only text log, one line per entry: the time in brackets, the message, and the data as JSON. Writing never
 * throws.
 */
export function createLogFile({ folder, name, breadcrumbs, echo }: LogFileOptions): WriteLog {
  const path = join(folder, name)
  return (message, data) => {
    const line = oneLine(data === undefined ? message : `${message} ${toJson(data)}`)
    try {
      mkdirSync(folder, { recursive: true })
      appendFileSync(path, `[${new Date().toISOString()}] ${line}\n`, { mode: 0o600 })
    } catch {
      // A full or read-only disk must not break the caller.
    }
    if (echo) console.log(`[${name}] ${line}`)
    breadcrumbs?.reporting.recordBreadcrumb(breadcrumbs.category, message, isRecord(data) ? data : undefined)
  }
}

/** Pages can write to the logs, so a line break must not be able to forge an entry. */
function oneLine(text: string): string {
  return text.replaceAll(/[\r\n]+/g, ' ⏎ ')
}

function toJson(data: unknown): string {
  try {
    return JSON.stringify(data) ?? String(data)
  } catch (error) {
    return `(data can't be written: ${String(error)})`
  }
}
