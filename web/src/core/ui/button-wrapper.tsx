/*
 * Adds a loading state to `Button`, which also blocks presses.
 */
import { Button, type ButtonProps } from './button'
import { cn } from './cn'
import { Spinner } from './spinner'

interface ButtonWrapperProps extends ButtonProps {
  isLoading?: boolean
}

/** A button that shows a spinner while loading, without changing its width. */
export function ButtonWrapper({ isLoading = false, disabled, children, ...props }: ButtonWrapperProps) {
  // The label only turns transparent and so keeps its space, with the spinner laid over it.
  // `disabled` follows the spread and combines both reasons, so a loading button cannot be
  // pressed.
  return (
    <Button {...props} disabled={isLoading || disabled} aria-busy={isLoading || undefined}>
      {isLoading && (
        <span className="absolute inset-0 grid place-items-center">
          <Spinner />
        </span>
      )}
      <span className={cn('inline-flex items-center gap-2', isLoading && 'opacity-0')}>{children}</span>
    </Button>
  )
}
