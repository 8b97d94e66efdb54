/*
 * Draws a window-high editor for the print layout: a live A4 preview beside a panel of controls,
 * under a bar with Cancel and Save. One usePrintSettings call holds the loaded layout and the
 * unsaved edits, and the same object goes to the bar and the panel. A change in the panel lands in
 * that state and redraws the preview at once, but nothing is stored until Save calls saveConfig.
 */
import { ChevronRight, CloudAlert, PrinterX } from 'lucide-react'
import { useFocusRecovery } from '@/core/input'
import { FullPageNotice } from '@/core/startup'
import { Button, Switch, Tabs, TabsContent, TabsList, TabsTrigger } from '@/core/ui'
import { A4Preview } from '../layout/a4-preview'
import type { PrintLayoutState } from '../layout/state'
import { SimpleLayoutTab } from './simple-layout-tab'
import { UploadHeaderFooterTab } from './upload-tab'
import { usePrintSettings, type PrintSettings } from './use-print-settings'

/**
 * Shared by both Cancel buttons. It neither saves nor asks, so edits that were not saved are never
 * written.
 */
function leave(): void {
  // Unlike the history's length, this does not count the blank page that a new window may start with.
  if (window.navigation.canGoBack) window.history.back()
  else window.close()
}

export function PrintSettingsPage() {
  // Call this once for the page and pass the result down. Each call keeps its own edits, so a
  // second one in a child would leave Save unaware of them.
  const settings = usePrintSettings()
  // Its window has no shell
  useFocusRecovery()
  // Until the load ends, state holds the default layout, and drawing the form now would show the
  // defaults as if they were the doctor's own. The hooks stay above this return because React
  // needs the same hooks on each render.
  if (settings.isLoading)
    return <output className="grid h-dvh place-items-center text-ink-soft">Loading print settings…</output>
  // True only when the first load failed. A later refetch that fails keeps the loaded layout, so
  // the editor stays open.
  if (settings.loadFailed)
    return (
      <FullPageNotice
        icon={<CloudAlert />}
        title="Could not load print settings"
        text="Your letterhead is unchanged. Check your connection and try again."
      >
        <Button onClick={settings.reload}>Try again</Button>
        <Button variant="outline" onClick={leave}>
          Cancel
        </Button>
      </FullPageNotice>
    )
  return (
    <div className="flex h-dvh flex-col">
      <PrintSettingsHeader settings={settings} />
      <main className="min-h-0 flex-1 overflow-y-auto md:flex md:overflow-hidden">
        <div className="flex flex-1 p-5 md:overflow-y-auto">
          <A4Preview state={settings.state} className="my-auto" />
        </div>
        <PrintSettingsPanel settings={settings} />
      </main>
    </div>
  )
}

/**
 * Save needs an actual difference, not just a touched control. The result of saveConfig is dropped
 * here because saving reports its outcome in toasts, and the page stays open afterwards.
 */
function PrintSettingsHeader({ settings }: { settings: PrintSettings }) {
  const { isSaving, isDirty, saveConfig } = settings
  return (
    <header className="flex h-14 shrink-0 items-center gap-2 border-b bg-surface px-5">
      <span className="hidden items-center gap-1.5 text-ink-soft sm:flex">
        Settings
        <ChevronRight aria-hidden className="size-4 text-ink-faint" />
      </span>
      <h1 className="mr-auto truncate font-semibold">Customise Print Settings</h1>
      <Button variant="outline" disabled={isSaving} onClick={leave}>
        Cancel
      </Button>
      <Button className="min-w-30" disabled={isSaving || !isDirty} onClick={() => void saveConfig()}>
        {isSaving ? 'Saving…' : 'Save Changes'}
      </Button>
    </header>
  )
}

/**
 * The switch changes only the enabled flag. The images, margins and chosen tab stay in state, so
 * switching off and on again brings them back. The tab cast hides mismatches from the compiler, so
 * a new trigger must use a value that activeTab allows.
 */
function PrintSettingsPanel({ settings }: { settings: PrintSettings }) {
  const { state, setEnabled, setActiveTab } = settings
  return (
    <section className="relative bg-surface p-5 md:w-1/2 md:max-w-160 md:overflow-y-auto md:border-l">
      <div className="mb-3 flex items-center justify-between gap-4">
        <div>
          <h2 className="text-base font-semibold">Customise Print Settings</h2>
          <p className="text-ink-soft">Configure how your prescriptions look when printed</p>
        </div>
        <Switch aria-label="Use custom print settings" checked={state.enabled} onCheckedChange={setEnabled} />
      </div>
      {state.enabled ? (
        <Tabs
          value={state.activeTab}
          onValueChange={(tab) => setActiveTab(tab as PrintLayoutState['activeTab'])}
        >
          <TabsList>
            <TabsTrigger value="upload">Upload Header & Footer</TabsTrigger>
            <TabsTrigger value="simple-layout">Simple Layout Control</TabsTrigger>
          </TabsList>
          <TabsContent value="upload" className="mt-4 space-y-4">
            <UploadHeaderFooterTab settings={settings} />
          </TabsContent>
          <TabsContent value="simple-layout" className="mt-4 space-y-4">
            <SimpleLayoutTab layout={state.simpleLayout} onChange={settings.setSimpleLayout} />
          </TabsContent>
        </Tabs>
      ) : (
        <div className="flex flex-col items-center gap-1 py-20 text-center">
          <PrinterX aria-hidden className="mb-2 size-8 text-ink-faint" />
          <p className="font-medium">Custom print settings are off</p>
          <p className="text-ink-soft">
            Prescriptions and Clinical Notes will print with the default layout.
          </p>
        </div>
      )}
    </section>
  )
}
