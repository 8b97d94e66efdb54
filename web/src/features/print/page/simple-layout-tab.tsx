/*
 * Edits the blank space kept at the top and bottom of a page for pre-printed letterheads, by two
 * sliders or by presets that set both. It holds no state: values come in through layout, and
 * changes leave through onChange.
 */
import { cn, Notice } from '@/core/ui'
import { PRINT_LAYOUT_LIMITS } from '../layout/limits'
import type { SimpleLayout } from '../layout/state'
import { LengthSlider, PanelBox } from './controls'
import type { Change } from './use-print-settings'

const { space, presets, simpleLayoutHint } = PRINT_LAYOUT_LIMITS
/**
 * The tolerance absorbs small decimal differences: 3.04 matches a preset of 3, while 3.1 does not.
 */
const isNear = (a: number, b: number) => Math.abs(a - b) <= 0.05

export function SimpleLayoutTab({
  layout,
  onChange,
}: {
  layout: SimpleLayout
  /**
   * Takes a function of the current layout, not a finished value, so that quick changes to both
   * sliders build on each other instead of one restoring the other's old value.
   */
  onChange: (change: Change<SimpleLayout>) => void
}) {
  return (
    <>
      <Notice title="Pre-printed Letterheads">
        Reserve blank space at top and bottom for your existing letterhead.
      </Notice>
      <PanelBox title="Margin Configuration">
        <LengthSlider
          label="Header Space"
          sublabel="Top margin for letterhead"
          limits={space}
          value={layout.headerSpaceCm}
          onChange={(headerSpaceCm) => onChange((current) => ({ ...current, headerSpaceCm }))}
        />
        <LengthSlider
          label="Footer Space"
          sublabel="Bottom margin for letterhead"
          limits={space}
          value={layout.footerSpaceCm}
          onChange={(footerSpaceCm) => onChange((current) => ({ ...current, footerSpaceCm }))}
        />
      </PanelBox>
      <PanelBox title="Quick Presets">
        <div className="grid grid-cols-3 gap-2">
          {presets.map(({ id, label, header, footer }) => {
            // Both margins must match. With a preset of 3 and 2, margins of 3 and 2.5 leave it
            // unselected, so moving one slider is enough to clear the highlight.
            const selected = isNear(layout.headerSpaceCm, header) && isNear(layout.footerSpaceCm, footer)
            return (
              <button
                key={id}
                type="button"
                aria-pressed={selected}
                onClick={() => onChange(() => ({ headerSpaceCm: header, footerSpaceCm: footer }))}
                className={cn(
                  'rounded-md border px-2 py-2 transition-colors',
                  selected ? 'border-primary bg-primary/10' : 'hover:bg-hover',
                )}
              >
                <span className="block font-medium">{label}</span>
                <span className="block text-xs text-ink-soft">{`${header}cm / ${footer}cm`}</span>
              </button>
            )
          })}
        </div>
      </PanelBox>
      <PanelBox title="When to use this?">
        <p className="text-ink-soft">{simpleLayoutHint}</p>
      </PanelBox>
    </>
  )
}
