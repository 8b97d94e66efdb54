import { Component, type ErrorInfo, type ReactNode } from 'react'
import { telemetry } from '../telemetry'
import { ErrorFallback } from './error-fallback'

interface ErrorBoundaryProps {
  children?: ReactNode
  /** Shown in place of the full-page error. */
  fallback?: ReactNode
}

interface ErrorBoundaryState {
  hasError: boolean
}

/** Reports render errors in its children, and shows an error screen instead until the page reloads. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, ErrorBoundaryState> {
  override state: ErrorBoundaryState = { hasError: false }

  static getDerivedStateFromError(): ErrorBoundaryState {
    return { hasError: true }
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    telemetry.error(error, { domain: 'crash', component: 'ErrorBoundary', extra: { componentStack } })
  }

  override render() {
    if (!this.state.hasError) return this.props.children
    return this.props.fallback ?? <ErrorFallback onReload={() => window.location.reload()} />
  }
}

export function RootErrorBoundary({ children }: { children?: ReactNode }) {
  return <ErrorBoundary>{children}</ErrorBoundary>
}
