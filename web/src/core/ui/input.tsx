import type { ComponentProps } from 'react'
import { cn } from './cn'
import { controlLook } from './control'

/** Set `aria-invalid` when the value is invalid; `Field` does that for you. */
export function Input({ className, ...props }: ComponentProps<'input'>) {
  return <input type="text" className={cn(controlLook, 'h-9', className)} {...props} />
}
