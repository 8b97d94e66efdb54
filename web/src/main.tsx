import '@/core/ui/theme/theme.css'
import '@fontsource-variable/inter'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { Application } from '@/app/application'
import { ignoreHeldKeys, leaveKeysToComposition } from '@/core/ui'

leaveKeysToComposition()
ignoreHeldKeys()

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <Application />
  </StrictMode>,
)
