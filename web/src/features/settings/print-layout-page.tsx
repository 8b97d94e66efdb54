/*
 * Previews the configured print header and footer on a small A4 page, or invites the doctor to set
 * them up. Both come from the app configuration in the store, while editing happens on a separate
 * page in a new tab. The compact print switch is offered in both cases and saves at once.
 */
import { Printer } from 'lucide-react'
import { useMemo } from 'react'
import { useAppStore } from '@/core/store'
import { Button, Switch } from '@/core/ui'
import { useCompactPrint } from '@/features/print'
import { A4Preview, parsePrintLayout } from '@/features/print/layout'
import { SettingsPage } from './settings-layout'

const openPrintSettings = () => void window.open('/settings/print', '_blank', 'noopener,noreferrer')

export function PrintLayoutPage() {
  // The whole configuration: a replaced image keeps its URL and size, and only needs its new cache-buster.
  const config = useAppStore((state) => state.appConfig)
  // One of the two is enough for a preview. With neither, the result is falsy and the setup
  // message below is shown.
  const layout = useMemo(
    () =>
      (config.print_header || config.print_footer) &&
      parsePrintLayout(config.print_header, config.print_footer),
    [config],
  )

  if (!layout)
    return (
      <SettingsPage className="flex flex-col items-center justify-center gap-4 text-center">
        <Printer aria-hidden className="size-8 text-ink-faint" />
        <p className="max-w-sm text-ink-soft">
          You haven't configured a print template yet. Set up your header and footer to customise prints.
        </p>
        <Button onClick={openPrintSettings}>Configure</Button>
        <CompactPrintToggle />
      </SettingsPage>
    )
  return (
    <SettingsPage
      footer={
        <>
          <Button className="mr-auto" onClick={openPrintSettings}>
            Change Configuration
          </Button>
          <CompactPrintToggle />
        </>
      }
    >
      <div className="rounded-lg border bg-sunken p-3">
        <A4Preview state={layout} className="max-w-72" />
      </div>
    </SettingsPage>
  )
}

function CompactPrintToggle() {
  // Comparing with `true` makes a missing setting count as off and keeps the switch controlled
  // from the first render.
  const isCompact = useAppStore((state) => state.appConfig.print_compact === true)
  // The switch is locked during a save, so a second change cannot overtake the first.
  const { updateCompactPrint, isSaving } = useCompactPrint()
  return (
    <div className="flex items-center gap-2">
      <Switch
        id="compact-print-toggle"
        checked={isCompact}
        disabled={isSaving}
        onCheckedChange={(checked) => void updateCompactPrint(checked)}
      />
      <label htmlFor="compact-print-toggle">Compact print layout</label>
    </div>
  )
}
