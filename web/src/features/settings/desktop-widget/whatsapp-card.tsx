/*
 * Shows the WhatsApp auto-send preferences and writes each change at once. The connection status
 * gates the card: without a connection it offers to connect and locks the switches. The rate limit
 * appears when the connection and partner auto-send are both on. Its field keeps a local draft, so
 * half-typed numbers never reach the host.
 */
import { ArrowRight, TriangleAlert } from 'lucide-react'
import { useId, useState } from 'react'
import { Button, Input, WhatsAppIcon } from '@/core/ui'
import { SettingsCard } from '../settings-layout'
import { SwitchRow } from './switch-row'
import type { DesktopWidgetSettings } from './use-desktop-widget-settings'

export function WhatsAppCard({
  widget,
  onConnect,
}: {
  widget: DesktopWidgetSettings
  onConnect: () => void
}) {
  const { whatsAppPrefs: prefs, onWhatsAppPrefChange: change } = widget
  const { status, phoneNumber } = widget.whatsApp
  // Any other status counts as not connected. The switches then show off whatever is stored, and
  // the stored values are untouched, so they show again once the connection is back.
  const isConnected = status === 'connected'
  return (
    <SettingsCard
      icon={<WhatsAppIcon />}
      title="WhatsApp Auto Send"
      description="Configure sending prescriptions and patient documents through WhatsApp after consultation completion."
    >
      {!isConnected && (
        <p className="mb-1 flex items-center gap-2 rounded-md border bg-sunken px-3 py-2">
          <WhatsAppIcon className="text-success" />
          Connect WhatsApp to enable auto-send features.
          <Button variant="link" className="ml-auto gap-1" onClick={onConnect}>
            Connect now
            <ArrowRight />
          </Button>
        </p>
      )}
      {phoneNumber && (
        <p className="mb-1 text-xs text-ink-soft">
          Sent from the linked number <span className="font-medium text-ink tabular-nums">{phoneNumber}</span>
        </p>
      )}
      <SwitchRow
        label="Send via WhatsApp"
        disabled={!isConnected}
        checked={isConnected && prefs.send_via_linked_device}
        onCheckedChange={(send_via_linked_device) => change({ send_via_linked_device })}
      >
        Enable Send via WhatsApp on NalvoScribe Desktop App
        <br />
        (Enabled by default)
      </SwitchRow>
      <SwitchRow
        label="Allow Auto Send on Partner EMR/EHR"
        disabled={!isConnected}
        checked={isConnected && prefs.allow_partner_emr_auto_send}
        onCheckedChange={(allow_partner_emr_auto_send) => change({ allow_partner_emr_auto_send })}
      >
        Enable automatic WhatsApp sending for consultations completed through connected EMR/EHR systems.
      </SwitchRow>
      {isConnected && prefs.allow_partner_emr_auto_send && (
        <RateLimitField
          limit={prefs.auto_send_rate_limit}
          onChange={(auto_send_rate_limit) => change({ auto_send_rate_limit })}
        />
      )}
    </SettingsCard>
  )
}

/**
 * Edits the limit as text and commits it when the field loses focus. Enter just blurs the field,
 * so both ways go through `commit` once.
 */
function RateLimitField({ limit, onChange }: { limit: number; onChange: (limit: number) => void }) {
  const id = useId()
  // Null means that nobody is typing and the field shows `limit`. An empty string is a cleared
  // field, which `??` leaves empty instead of refilling it under the cursor.
  const [typed, setTyped] = useState<string | null>(null)

  function commit() {
    // Clamps to 1 to 5: "12" becomes 5 and "0" becomes 1. A cleared or untouched field falls back
    // to the current limit.
    const next = typed ? Math.min(5, Math.max(1, Number(typed))) : limit
    // Dropping the draft makes the field follow `limit` again, so it shows the clamped number and
    // also a rollback if the write fails.
    setTyped(null)
    // An unchanged number causes no write, so tabbing through the field costs nothing.
    if (next !== limit) onChange(next)
  }

  return (
    <div className="mt-1 space-y-2">
      <div className="flex items-center gap-2">
        <label htmlFor={id} className="font-medium">
          Rate limit
        </label>
        <Input
          id={id}
          inputMode="numeric"
          className="h-8 w-12 px-1 text-center"
          value={typed ?? limit}
          onChange={(event) => setTyped(event.target.value.replace(/\D/g, ''))}
          onBlur={commit}
          onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
        />
        <span className="text-xs text-ink-soft">messages per minute (max 5)</span>
      </div>
      <p className="flex gap-1.5 text-xs text-warning-strong">
        <TriangleAlert aria-hidden className="mt-px size-3.5 shrink-0" />
        Increasing this limit raises the risk of your WhatsApp account being flagged by Meta for unauthorized
        automation. Keep it low.
      </p>
    </div>
  )
}
