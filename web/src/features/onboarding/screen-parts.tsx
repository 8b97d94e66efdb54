/*
 * Gives the onboarding screens one place for asset paths and shared heading and badge styles, so a
 * change here reaches every screen that uses them.
 */
import type { ReactNode } from 'react'

/** An image or clip that ships with the application. */
export const assetUrl = (name: string) => `/assets/onboarding-v2/${name}`

export const Headline = ({ children }: { children: ReactNode }) => (
  <h1 className="text-3xl leading-tight font-semibold tracking-tight">{children}</h1>
)

export const NumberBadge = ({ number }: { number: number }) => (
  <span className="grid size-6 shrink-0 place-items-center rounded-full bg-primary/10 text-xs font-semibold text-foreground-primary-default">
    {number}
  </span>
)
