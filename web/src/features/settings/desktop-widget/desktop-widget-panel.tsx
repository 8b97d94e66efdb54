/*
 * Lays out the desktop preferences: WhatsApp sending, the global shortcut and the visibility of
 * the floating widget. The state comes in through `widget`, and this component holds none. Two
 * ways of saving meet here: the switches write as soon as they are flipped, while the shortcut
 * stays a draft until the footer button saves it.
 */
import { Eye } from 'lucide-react'
import { Button } from '@/core/ui'
import { SettingsCard, SettingsPage } from '../settings-layout'
import { ShortcutCard } from './shortcut-card'
import { SwitchRow } from './switch-row'
import type { DesktopWidgetSettings } from './use-desktop-widget-settings'
import { WhatsAppCard } from './whatsapp-card'

/**
 * Each key names a field of the notification preferences. `as const` keeps the keys as literal
 * types, so a key that is not a preference fails to compile at `widget.prefs[key]`.
 */
const WIDGET_VISIBILITY_ROWS = [
  {
    key: 'joinVideoConferencingAndStartTranscribing',
    label: 'Start session',
    description: 'The start prompt cannot be disabled.',
  },
  {
    key: 'meetingIsBeingRecorded',
    label: 'Recording',
    description: 'Live timer and controls while a session is in progress.',
  },
  {
    key: 'meetingIsSummarized',
    label: 'Session complete',
    description: 'Notification when your note is ready to view.',
  },
] as const

interface DesktopWidgetPanelProps {
  widget: DesktopWidgetSettings
  onConnectWhatsApp: () => void
  onCancel: () => void
}

export function DesktopWidgetPanel({ widget, onConnectWhatsApp, onCancel }: DesktopWidgetPanelProps) {
  // The footer and the shortcut card share this object, so a rejected or unfinished key press in
  // the card disables the save button.
  const { shortcut } = widget
  return (
    <SettingsPage
      className="space-y-3"
      footer={
        <>
          <Button variant="outline" onClick={onCancel}>
            Cancel
          </Button>
          <Button disabled={!shortcut.canSaveShortcut} onClick={() => void shortcut.handleSaveShortcut()}>
            {shortcut.isSavingShortcut ? 'Saving...' : 'Save changes'}
          </Button>
        </>
      }
    >
      <WhatsAppCard widget={widget} onConnect={onConnectWhatsApp} />
      <ShortcutCard shortcut={shortcut} />
      <SettingsCard
        icon={<Eye />}
        title="Floating widget visibility"
        description="The widget appears automatically at each stage of a scribe session. Disable it for stages where you don't need the interruption — the session will continue running in the background."
      >
        <div className="divide-y">
          {WIDGET_VISIBILITY_ROWS.map(({ key, label, description }) => (
            <SwitchRow
              key={key}
              label={label}
              checked={widget.prefs[key]}
              onCheckedChange={() => widget.onTogglePref(key)}
            >
              {description}
            </SwitchRow>
          ))}
        </div>
      </SettingsCard>
    </SettingsPage>
  )
}
