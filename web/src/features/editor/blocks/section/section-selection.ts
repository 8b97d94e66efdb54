import { createContext, useContext } from 'react'

export interface SectionSelection {
  selectedKeys: ReadonlySet<string>
  toggle(sectionKey: string): void
}

/** Around a read-only note, it gives each section a checkbox. */
export const SectionSelectionContext = createContext<SectionSelection | null>(null)

export const useSectionSelection = () => useContext(SectionSelectionContext)
