import { useNavigate } from 'react-router'
import { useAppStore } from '@/core/store'
import { Button, Logo } from '@/core/ui'

export function OnboardingPage() {
  const navigate = useNavigate()
  const start = () => {
    useAppStore.getState().setOnboardingState('onboarding_started')
    void navigate('/new-session', { replace: true })
  }
  return (
    <main className="flex h-full flex-col items-center justify-center gap-6">
      <Logo />
      <Button size="lg" onClick={start}>
        Start a new session
      </Button>
    </main>
  )
}
