import { lazy, Suspense, useState, type ComponentType, type ReactNode } from 'react'
import { SessionPageSkeleton } from '@/core/ui'
import { IntegrationsSkeleton } from '@/features/messaging'
import { TemplateEditorSkeleton, TemplatesPageSkeleton } from '@/features/templates'

/** Every page by its path. Each is loaded when it is first needed; `page-files.ts` names them too. */
const pages: Record<string, () => Promise<ComponentType>> = {
  '/new-session': async () => (await import('@/features/session')).NewSessionPage,
  '/session': async () => (await import('@/features/session')).SessionRoutePage,
  '/template': async () => (await import('@/features/templates/pages')).TemplatesPage,
  '/template/create': async () => (await import('@/features/templates/pages')).TemplateCreatePage,
  '/template/edit': async () => (await import('@/features/templates/pages')).TemplateEditPage,
  '/integrations': async () => (await import('@/features/messaging/integrations')).IntegrationsPage,
  '/settings/print': async () => (await import('@/features/print/page')).PrintSettingsPage,
  '/onboarding': async () => (await import('@/features/onboarding')).OnboardingPage,
}

/** Shown in place of the full-screen loader while a page's code loads. */
const skeletons: Record<string, ReactNode> = {
  '/new-session': <SessionPageSkeleton />,
  '/session': <SessionPageSkeleton />,
  '/integrations': <IntegrationsSkeleton />,
  '/template': <TemplatesPageSkeleton />,
  '/template/create': <TemplateEditorSkeleton />,
  '/template/edit': <TemplateEditorSkeleton />,
}

export const pagePaths = Object.keys(pages)

const loaded = new Map<string, ComponentType>()

async function loadPage(path: string): Promise<{ default: ComponentType }> {
  const Page = await pages[path]!()
  loaded.set(path, Page)
  return { default: Page }
}

const loadedLater = new Map(pagePaths.map((path) => [path, lazy(() => loadPage(path))]))

/** Starts loading the page of a path while the start-up still checks the user. */
export function preloadPage(path: string): void {
  if (!pages[path]) return
  loadPage(path).catch(() => {
    // It is loaded again, and its failure shown, when the page is due.
  })
}

/** React holds back what it had to wait for, by up to 300 ms; a page that is loaded already shows at once. */
export function PageAt({ path }: { path: string }) {
  const [Page] = useState<ComponentType>(() => loaded.get(path) ?? loadedLater.get(path)!)
  if (!skeletons[path]) return <Page />
  return (
    <Suspense fallback={skeletons[path]}>
      <Page />
    </Suspense>
  )
}
