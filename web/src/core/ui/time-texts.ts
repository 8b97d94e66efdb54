import { parseServiceTime } from '@common/service-time.ts'

const minute = 60_000
const hour = 60 * minute
const day = 24 * hour

const shortDate = dateFormat('en-GB', { day: 'numeric', month: 'short', year: '2-digit' })
const clockTime = dateFormat('en-US', { hour: 'numeric', minute: '2-digit', hour12: true })

/** Creating a formatter loads locale data, which the first paint should not wait for. */
export function dateFormat(
  locale: string,
  options: Intl.DateTimeFormatOptions,
): (date: Date | number) => string {
  let formatter: Intl.DateTimeFormat | undefined
  let offset: number | undefined
  return (date) => {
    // A formatter keeps the time zone that it was created in
    const current = new Date().getTimezoneOffset()
    if (offset !== current) formatter = undefined
    offset = current
    return (formatter ??= new Intl.DateTimeFormat(locale, options)).format(date)
  }
}

/** Epoch seconds (as a number or a string) or a date string; the services send both. */
type TimeInput = string | number

/** "Just now", "5m ago", "3w ago". Empty when the time is invalid. */
export function formatRelativeTime(time: TimeInput): string {
  const date = parseServiceTime(time)
  if (!date) return ''
  const elapsed = Date.now() - date.getTime()
  const days = Math.floor(elapsed / day)
  const months = Math.floor(days / 30)
  const years = Math.floor(days / 365)
  if (elapsed < minute) return 'Just now'
  if (elapsed < hour) return `${Math.floor(elapsed / minute)}m ago`
  if (elapsed < day) return `${Math.floor(elapsed / hour)}h ago`
  if (days < 7) return `${days}d ago`
  if (months < 1) return `${Math.floor(days / 7)}w ago`
  if (years < 1) return `${months}mo ago`
  return `${years}y ago`
}

/** A time formatted for display: "21 Dec 26", "3:05 PM", "5m ago". */
export function formatDateTime(time: TimeInput): { date: string; time: string; relativeTime: string } {
  const date = parseServiceTime(time)
  if (!date) return { date: '', time: '', relativeTime: '' }
  return {
    date: shortDate(date),
    // Newer locale data puts a narrow space before AM and PM.
    time: clockTime(date).replace(/\s/g, ' '),
    relativeTime: formatRelativeTime(time),
  }
}

/** "Today" or "Yesterday" for a date formatted by `formatDateTime`. */
export function dayLabel(date: string): 'Today' | 'Yesterday' | null {
  if (date === shortDate(Date.now())) return 'Today'
  const yesterday = new Date()
  // Not 24 hours ago: a day in which the clocks change has 23 or 25
  yesterday.setDate(yesterday.getDate() - 1)
  if (date === shortDate(yesterday)) return 'Yesterday'
  return null
}
