/** Days as their local midnight, in epoch milliseconds: unlike dates, these compare by value. */
import { useSyncExternalStore } from 'react'
import { startOfDay } from '@common/local-day.ts'

export function addDays(day: number, count: number): number {
  const date = new Date(day)
  date.setDate(date.getDate() + count)
  return startOfDay(date).getTime()
}

const today = () => startOfDay().getTime()

/** Timers pause while the computer sleeps, so one timer set for midnight would be late after a wake. */
const CHECK_EVERY_MS = 10_000

function followClock(onChange: () => void): () => void {
  const timer = setInterval(onChange, CHECK_EVERY_MS)
  window.addEventListener('focus', onChange)
  return () => {
    clearInterval(timer)
    window.removeEventListener('focus', onChange)
  }
}

export const useToday = () => useSyncExternalStore(followClock, today)
