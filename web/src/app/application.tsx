import type { ReactNode } from 'react'
import { BrowserRouter, Route, Routes } from 'react-router'
import { PlatformProvider } from '@/core/platform/react'
import {
  AuthGate,
  DesktopAuthBootstrap,
  FullScreenLoader,
  OfflineToast,
  QueryClientRoot,
  RootErrorBoundary,
  SupportChatIdentity,
  TelemetryInit,
  ToastWrapper,
} from '@/core/startup'
import { ThemeProvider } from '@/core/ui'
import { SendPrescriptionGlobal } from '@/features/messaging'
import { configureSDK, getLatestSessionId, loadSessionDetails } from '@/features/recording/engine'
import { AppShell } from '@/features/shell'
import { NotFoundPage } from './not-found-page'
import { PageAt, pagePaths, preloadPage } from './pages'
import { wireFeatures } from './wire-features'

wireFeatures()
// Before the start-up installs the host's transport, which this would replace.
configureSDK()
preloadPage(window.location.pathname)

// It opens beside the main window. A second shell would report "not recording" to the host, and take the main
// window's live recording for an interrupted one.
const isPrintSettingsWindow = window.location.pathname.startsWith('/settings/print')

const latestSession = { getLatestSessionId, loadSessionDetails }

export function Application() {
  return (
    <ThemeProvider>
      <RootLayout>
        <Routes>
          {/* The start-up leads from here to the right page. */}
          <Route path="/" element={<FullScreenLoader />} />
          {pagePaths.map((path) => (
            <Route key={path} path={path} element={<PageAt key={path} path={path} />} />
          ))}
          <Route path="*" element={<NotFoundPage />} />
        </Routes>
      </RootLayout>
    </ThemeProvider>
  )
}

function RootLayout({ children }: { children: ReactNode }) {
  return (
    <RootErrorBoundary>
      <TelemetryInit>
        <PlatformProvider>
          <QueryClientRoot>
            <DesktopAuthBootstrap>
              <BrowserRouter>
                <AuthGate latestSession={latestSession}>
                  <OfflineToast />
                  <SupportChatIdentity />
                  <SendPrescriptionGlobal />
                  {isPrintSettingsWindow ? children : <AppShell>{children}</AppShell>}
                </AuthGate>
              </BrowserRouter>
            </DesktopAuthBootstrap>
          </QueryClientRoot>
          <ToastWrapper />
        </PlatformProvider>
      </TelemetryInit>
    </RootErrorBoundary>
  )
}
