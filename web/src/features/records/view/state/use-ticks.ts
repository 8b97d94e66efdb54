import { createContext, useContext, useEffect, useState } from 'react'

export const NO_TICKS: ReadonlySet<string> = new Set()
const ticksOf = new WeakMap<object, ReadonlySet<string>>()

/** The view that shows a record. "Back" from a value's history or the original returns to the same one. */
export const RecordViewContext = createContext<object | null>(null)

/** The keys that are ticked in a record. They are still ticked after a look at a history or the original. */
export function useTicks() {
  const view = useContext(RecordViewContext)
  const [ticked, setTicked] = useState(() => (view && ticksOf.get(view)) ?? NO_TICKS)
  useEffect(() => {
    if (view) ticksOf.set(view, ticked)
  }, [view, ticked])
  return [ticked, setTicked] as const
}
