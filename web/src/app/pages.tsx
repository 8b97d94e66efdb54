import { lazy, type ComponentType } from 'react'

type Page = () => Promise<{ default: ComponentType }>

/** Every page by its path. Each is loaded when it is first needed; `page-files.ts` names them too. */
const pages: Record<string, Page> = {
  '/new-session': async () => ({
    default: (await import('@/features/recording/routes/new-session-page')).NewSessionPage,
  }),
  '/session': async () => ({ default: (await import('@/features/session')).SessionRoutePage }),
  '/onboarding': async () => ({ default: (await import('@/features/onboarding')).OnboardingPage }),
}

export const pageRoutes = Object.entries(pages).map(([path, load]) => ({ path, Page: lazy(load) }))

/** Starts loading the page of a path while the start-up still checks the user. */
export function preloadPage(path: string): void {
  pages[path]?.().catch(() => {
    // It is loaded again, and its failure shown, when the page is due.
  })
}
