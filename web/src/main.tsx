import { Application } from '@/app/application'
import '@fontsource-variable/inter'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { ignoreHeldKeys, ignoreSecondClicks, leaveKeysToComposition } from '@/core/input'
import '@/core/ui/theme/theme.css'

leaveKeysToComposition()
ignoreHeldKeys()
ignoreSecondClicks()

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <Application />
  </StrictMode>,
)
