import type { ReactNode } from 'react'
import { TooltipContent, TooltipRoot, TooltipTrigger } from '@/core/ui'

/**
 * A tooltip above a control, also a disabled one. Without `text` there is no tooltip, but the control stays
 * mounted.
 */
export function WithTooltip({ text, children }: { text: ReactNode; children: ReactNode }) {
  return (
    <TooltipRoot>
      <TooltipTrigger>
        <span className="flex min-w-0">{children}</span>
      </TooltipTrigger>
      {text && (
        <TooltipContent sideOffset={4} className="whitespace-pre-line">
          {text}
        </TooltipContent>
      )}
    </TooltipRoot>
  )
}
