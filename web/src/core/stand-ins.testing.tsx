import { setTimeout as delay } from 'node:timers/promises'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { cleanup, render } from '@testing-library/react'
import type { ReactNode } from 'react'
import { MemoryRouter, useLocation } from 'react-router'
import { toast } from 'sonner'
import { onTestFinished, vi } from 'vitest'
import { services } from '@services/all.ts'
import { startServices, type ServicesServer } from '@services/server.ts'
import { setHostConfig } from './hosts'
import { PlatformProvider } from './platform/react'
import { useAppStore } from './store'

const DRAIN_LIMIT_MS = 1000

/** Sends this test's requests to fresh stand-in services, signed in as the sample doctor with an empty store. */
export async function connectStandIns(token = 'access'): Promise<ServicesServer> {
  const server = await startServices({ services: services(), port: 0 })
  const pageFetch = window.fetch.bind(window)
  const { happyDOM } = window as unknown as { happyDOM: { settings: { fetch: object } } }
  Object.assign(happyDOM.settings.fetch, { disableSameOriginPolicy: true })
  const requests: Promise<Response>[] = []
  let isClosed = false
  vi.stubGlobal('fetch', async (url: string, init?: RequestInit) => {
    const request = isClosed ? null : pageFetch(url.replace('http://localhost:4810', server.url), init)
    if (request) requests.push(request)
    const response = await request
    if (!response || isClosed) throw new TypeError('Failed to fetch')
    return response
  })
  setHostConfig({ auth_token: token })
  useAppStore.setState(useAppStore.getInitialState())
  onTestFinished(async () => {
    cleanup()
    vi.unstubAllGlobals()
    vi.restoreAllMocks()
    // happy-dom prints an error for each request that the closing server cuts off. One that hangs is not awaited.
    isClosed = true
    await Promise.race([Promise.allSettled(requests), delay(DRAIN_LIMIT_MS)])
    await server.close()
  })
  return server
}

/** The JSON bodies of the logged requests with this method whose path contains `path`. */
export const sentBodies = <Body,>(server: ServicesServer, method: string, path: string) =>
  server.log
    .filter((request) => request.method === method && request.path.includes(path) && request.body)
    .map((request) => JSON.parse(request.body) as Body)

/** The `data` of every write of the user's configuration. */
export const configWrites = (server: ServicesServer) =>
  sentBodies<{ data: Record<string, unknown> }>(server, 'PUT', '/config/').map(({ data }) => data)

/** Collects the texts of the toasts shown from now on. */
export function watchToasts(): unknown[] {
  const texts: unknown[] = []
  for (const kind of ['success', 'error', 'warning', 'info'] as const)
    vi.spyOn(toast, kind).mockImplementation((text) => texts.push(text))
  return texts
}

/** Renders inside the application's providers. `currentUrl()` is the router's current path and query. */
export function renderPage(page: ReactNode, path = '/') {
  const client = new QueryClient()
  const seen = vi.fn<(currentUrl: string) => void>()
  function LocationProbe() {
    const { pathname, search } = useLocation()
    seen(pathname + search)
    return null
  }
  const wrapper = ({ children }: { children: ReactNode }) => (
    <PlatformProvider>
      <QueryClientProvider client={client}>
        <MemoryRouter initialEntries={[path]}>
          <LocationProbe />
          {children}
        </MemoryRouter>
      </QueryClientProvider>
    </PlatformProvider>
  )
  return { ...render(page, { wrapper }), currentUrl: () => seen.mock.lastCall?.[0] }
}
