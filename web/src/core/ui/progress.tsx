/*
 * Draws a horizontal bar whose filled part is a percentage of its width, and reports the same
 * value to assistive technology through Radix.
 */
import { Progress as Primitive } from 'radix-ui'
import { cn } from './cn'

/** `value` is 0 to 100. The `aria-label` should name the operation. */
export function Progress(props: { value: number; 'aria-label': string; className?: string }) {
  // Clamped, so 130 gives a full bar and -5 an empty one.
  const value = Math.min(100, Math.max(0, props.value))
  return (
    <Primitive.Root
      value={value}
      aria-label={props['aria-label']}
      className={cn('h-1.5 overflow-hidden rounded-full bg-hover', props.className)}
    >
      <Primitive.Indicator
        className="h-full rounded-full bg-primary transition-[width] duration-300"
        style={{ width: `${value}%` }}
      />
    </Primitive.Root>
  )
}
