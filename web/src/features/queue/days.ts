/** Days as their local midnight, in epoch milliseconds: unlike dates, these compare by value. */
import { useSyncExternalStore } from 'react'

export const startOfDay = (time: Date | number): number => new Date(time).setHours(0, 0, 0, 0)

export function addDays(day: number, count: number): number {
  const date = new Date(day)
  date.setDate(date.getDate() + count)
  return startOfDay(date)
}

const today = () => startOfDay(Date.now())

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
