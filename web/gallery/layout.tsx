/*
 * Two layout wrappers for the gallery screens: a titled card that stacks its children in a column,
 * and a wrapping row for small items.
 */
import type { ReactNode } from 'react'

export function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="break-inside-avoid rounded-lg border bg-surface p-4 shadow-card">
      <h2 className="mb-3 text-xs font-medium text-ink-faint">{title}</h2>
      <div className="flex flex-col gap-3">{children}</div>
    </section>
  )
}

export const Row = ({ children }: { children: ReactNode }) => (
  <div className="flex flex-wrap items-center gap-2">{children}</div>
)
