import type { ReactElement, ReactNode } from 'react'
import { TooltipContent, TooltipRoot, TooltipTrigger, type TooltipContentProps } from './tooltip'

interface HintProps {
  /** If empty, there is no tooltip, but the child stays mounted. */
  text: ReactNode
  side?: TooltipContentProps['side']
  children: ReactElement
}

/** A tooltip on one element: `<Hint text="Refresh"><Button … /></Hint>`. */
export function Hint({ text, side, children }: HintProps) {
  return (
    <TooltipRoot disableHoverableContent>
      <TooltipTrigger
        // Focus restored by a closing popover should not open the tooltip.
        onFocus={(event) => !event.relatedTarget && event.preventDefault()}
      >
        {children}
      </TooltipTrigger>
      {text && (
        <TooltipContent side={side} className="pointer-events-none">
          {text}
        </TooltipContent>
      )}
    </TooltipRoot>
  )
}
