/**
 * Every component in its states, for whoever works on the look. It is served in development only, at /gallery.html;
 * `?theme=doctor-dark` picks a theme and `?screen=offline` shows one full-page state of the start-up.
 */
import '@/core/ui/theme/theme.css'
import '@fontsource-variable/inter'
import { QueryClientProvider, QueryClient } from '@tanstack/react-query'
import { createRoot } from 'react-dom/client'
import { MemoryRouter } from 'react-router'
import { ToastWrapper } from '@/core/startup/toast-wrapper'
import { ThemeProvider, type ThemeName } from '@/core/ui'
import { Components } from './components'
import { screens } from './screens'

const query = new URLSearchParams(window.location.search)
const theme = (query.get('theme') ?? 'doctor-light') as ThemeName
const screen = screens[query.get('screen') ?? '']

createRoot(document.getElementById('root')!).render(
  <ThemeProvider defaultTheme={theme} primaryColor={query.get('primary') ?? undefined}>
    <QueryClientProvider client={new QueryClient()}>
      <MemoryRouter>{screen ?? <Components />}</MemoryRouter>
    </QueryClientProvider>
    <ToastWrapper />
  </ThemeProvider>,
)
