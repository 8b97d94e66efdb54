/*
 * Provides a titled box and a slider for a length in centimetres. The slider keeps no value of its
 * own: it shows `value` and reports a move through `onChange`, so the caller must pass the new
 * length back for it to stay moved.
 */
import { useId, type ReactNode } from 'react'
import { Badge } from '@/core/ui'

export function PanelBox({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section aria-label={title} className="rounded-lg border">
      <h3 className="rounded-t-[inherit] border-b bg-sunken px-3.5 py-2 font-medium">{title}</h3>
      <div className="space-y-3 p-3.5">{children}</div>
    </section>
  )
}

interface LengthSliderProps {
  label: string
  sublabel?: string
  value: number
  limits: { min: number; max: number; step?: number }
  onChange: (centimetres: number) => void
}

export function LengthSlider({ label, sublabel, value, limits, onChange }: LengthSliderProps) {
  const id = useId()
  const { min, max, step = 0.1 } = limits
  // One decimal is shown and given to the input, so 2.34 appears as 2.3. The caller's value keeps
  // its precision until the slider is moved.
  const shown = Math.round(value * 10) / 10
  return (
    <div>
      <div className="flex items-start justify-between gap-2">
        <div>
          <label htmlFor={id} className="font-medium">
            {label}
          </label>
          {sublabel && <p className="text-xs text-ink-soft">{sublabel}</p>}
        </div>
        <Badge tone="primary" className="tabular-nums">
          {shown} cm
        </Badge>
      </div>
      <input
        id={id}
        type="range"
        min={min}
        max={max}
        step={step}
        value={shown}
        aria-valuetext={`${shown} cm`}
        onChange={(event) => onChange(Number(event.target.value))}
        className="mt-2 block w-full accent-primary"
      />
      <div aria-hidden className="mt-1 flex justify-between text-xs text-ink-faint">
        <span>{min} cm</span>
        <span>{max} cm</span>
      </div>
    </div>
  )
}
