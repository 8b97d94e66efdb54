import { createElement, type ComponentType, type ReactNode } from 'react'
import { FullScreenLoader } from '@/core/startup'
import { onDemand, SessionPageSkeleton } from '@/core/ui'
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

const components = new Map(
  Object.entries(pages).map(([path, load]) => [
    path,
    onDemand(load, skeletons[path] ?? <FullScreenLoader />),
  ]),
)

/** Starts loading the page of a path while the start-up still checks the user. */
export const preloadPage = (path: string) => components.get(path)?.preload()

export const PageAt = ({ path }: { path: string }) => createElement(components.get(path)!)
