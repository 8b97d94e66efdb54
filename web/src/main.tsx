import '@/core/ui/theme/theme.css'
import '@fontsource-variable/inter'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { Application } from '@/app/application'
import { ignoreHeldKeys, ignoreSecondClicks, leaveKeysToComposition } from '@/core/ui'

leaveKeysToComposition()
ignoreHeldKeys()
ignoreSecondClicks()

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <Application />
  </StrictMode>,
)
