import { CircleAlert } from 'lucide-react'
import { useId, type ReactNode } from 'react'
import { cn } from './cn'

interface FieldProps {
  /** The control's id; generated when left out. */
  id?: string
  label: ReactNode
  hint?: ReactNode
  /** What is wrong with the value and what to do. */
  error?: ReactNode
  required?: boolean
  className?: string
  /** Renders the control. Spread the given props onto it. */
  children: (control: {
    id: string
    'aria-describedby': string | undefined
    'aria-invalid': true | undefined
    'aria-required': true | undefined
  }) => ReactNode
}

/** A control with its label, and a hint or an error under it. */
export function Field({
  id: givenId,
  label,
  hint,
  error,
  required = false,
  className,
  children,
}: FieldProps) {
  const generatedId = useId()
  const id = givenId ?? generatedId
  const message = error ?? hint
  return (
    <div className={cn('flex flex-col gap-1.5', className)}>
      <label htmlFor={id} className="font-medium">
        {label}
        {required && (
          <span aria-hidden className="text-danger">
            {' *'}
          </span>
        )}
      </label>
      {children({
        id,
        'aria-describedby': message ? `${id}-message` : undefined,
        'aria-invalid': error ? true : undefined,
        'aria-required': required || undefined,
      })}
      {message && (
        <p
          id={`${id}-message`}
          className={cn('flex items-start gap-1.5 text-xs', error ? 'text-danger' : 'text-ink-faint')}
        >
          {error && <CircleAlert aria-hidden className="mt-px size-3.5 shrink-0" />}
          <span>{message}</span>
        </p>
      )}
    </div>
  )
}
