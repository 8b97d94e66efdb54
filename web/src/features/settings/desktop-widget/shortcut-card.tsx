/*
 * Shows the form for the global shortcut: an on/off switch, a tab with presets and a tab where a
 * key press is recorded. All state and rules live in the `shortcut` object, and the card passes
 * events back to it. Clicking the key field starts listening. The press itself is caught by a
 * window listener in the hook, which is why the field has no key handler.
 */
import { Keyboard } from 'lucide-react'
import { Button, cn, OptionSelect, Switch, Tabs, TabsContent, TabsList, TabsTrigger } from '@/core/ui'
import { SettingsCard } from '../settings-layout'
import type { HotkeyTab, ShortcutSetting } from './use-shortcut-setting'

export function ShortcutCard({ shortcut }: { shortcut: ShortcutSetting }) {
  // `customKeyError` is null during listening, so the red error border and the listening border
  // never apply together.
  const { hotkeyEnabled, customKeyError, isListeningForKey } = shortcut
  // While the shortcut is off, `inert` keeps clicks and focus out of the tabs, and the opacity
  // only makes that visible. The switch sits outside the tabs, in the card's action, so it can
  // still turn them on again. "Reset to default" is made invisible during listening rather than
  // removed, which keeps its space and stops the card from jumping.
  return (
    <SettingsCard
      icon={<Keyboard />}
      title="Quick access shortcut"
      description="Trigger the NalvoScribe widget from anywhere on your desktop"
      action={
        <Switch
          aria-label="Quick access shortcut"
          checked={hotkeyEnabled}
          onCheckedChange={shortcut.onHotkeyEnabledChange}
        />
      }
    >
      <Tabs
        inert={!hotkeyEnabled}
        className={cn(!hotkeyEnabled && 'opacity-50')}
        value={shortcut.hotkeyTab}
        onValueChange={(tab) => shortcut.onHotkeyTabChange(tab as HotkeyTab)}
      >
        <TabsList className="mb-3">
          <TabsTrigger value="preset">Use a preset</TabsTrigger>
          <TabsTrigger value="custom">Set a custom key</TabsTrigger>
        </TabsList>
        <TabsContent value="preset" tabIndex={-1}>
          <OptionSelect
            name="preset"
            aria-label="Preset shortcut"
            options={shortcut.presets.map((id) => ({ id, name: id }))}
            value={shortcut.selectedPreset}
            onSelectionChange={shortcut.onSelectedPresetChange}
          />
        </TabsContent>
        <TabsContent value="custom" tabIndex={-1} className="space-y-2">
          <button
            type="button"
            onClick={shortcut.onStartListening}
            className={cn(
              'flex h-9 w-full items-center justify-between rounded-md border border-line-strong px-3',
              isListeningForKey && 'border-primary',
              customKeyError && 'border-danger text-danger',
            )}
          >
            <span className="font-medium">{shortcut.customKey}</span>
            <span className="text-xs text-ink-soft">
              {isListeningForKey ? 'Press your desired key combination' : 'Click to change'}
            </span>
          </button>
          {customKeyError && (
            <p role="alert" className="text-xs text-danger">
              {customKeyError}
            </p>
          )}
          <Button
            variant="link"
            size="sm"
            className={cn(isListeningForKey && 'invisible')}
            onClick={shortcut.onResetToDefault}
          >
            Reset to default
          </Button>
        </TabsContent>
      </Tabs>
    </SettingsCard>
  )
}
