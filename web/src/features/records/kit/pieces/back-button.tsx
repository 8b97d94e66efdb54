/*
 * Renders a quiet Back button that calls `onClick` without handing it the click event.
 */
import { ArrowLeft } from 'lucide-react'
import { Button } from '@/core/ui'

export const BackButton = ({ onClick }: { onClick: () => void }) => (
  <Button variant="quiet" size="sm" className="-ml-2" onClick={() => onClick()}>
    <ArrowLeft aria-hidden />
    Back
  </Button>
)
