/*
 * Sets a switch beside its label and description. The generated id ties the two together, so
 * clicking the label flips the switch; the remaining props go to the switch.
 */
import { useId, type ComponentProps, type ReactNode } from 'react'
import { Switch } from '@/core/ui'

export function SwitchRow({
  label,
  children,
  ...props
}: { label: string; children: ReactNode } & ComponentProps<typeof Switch>) {
  const id = useId()
  return (
    <div className="flex items-center justify-between gap-4 py-2 last:pb-0">
      <div>
        <label htmlFor={id} className="font-medium">
          {label}
        </label>
        <p className="text-xs text-ink-soft">{children}</p>
      </div>
      <Switch id={id} {...props} />
    </div>
  )
}
