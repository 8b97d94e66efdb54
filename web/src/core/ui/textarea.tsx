/*
 * A native textarea with the shared control look, at least `min-h-20` high and resizable only
 * vertically.
 */
import type { ComponentProps } from 'react'
import { cn } from './cn'
import { controlLook } from './control'

export function Textarea({ className, ...props }: ComponentProps<'textarea'>) {
  return <textarea className={cn(controlLook, 'min-h-20 resize-y py-2', className)} {...props} />
}
