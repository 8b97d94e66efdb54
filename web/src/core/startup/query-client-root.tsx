import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { useState, type ReactNode } from 'react'

/** Provides the page's query cache. */
export function QueryClientRoot({ children }: { children?: ReactNode }) {
  // The state initializer keeps one client across renders; a new client would start with an empty
  // cache.
  const [client] = useState(() => new QueryClient())
  return <QueryClientProvider client={client}>{children}</QueryClientProvider>
}
