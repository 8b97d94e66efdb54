/*
 * Footer button for the desktop app's download page, with a popup beside it that advertises the
 * app. useDesktopAppPopup works out whether the popup is open and keeps its dismissal in session
 * storage. DesktopAppPopup only reports clicks back: its close button, its download button and the
 * popover's own closing all end in dismiss.
 */
import { Check, MonitorDown, X } from 'lucide-react'
import { useState } from 'react'
import { getStorage, useSystem } from '@/core/platform'
import { settings } from '@/core/settings'
import { useAppStore } from '@/core/store'
import { Button, Hint, Popover, PopoverAnchor, PopoverContent } from '@/core/ui'
import { useIsNarrowScreen } from '../frame/sidebar-state'

const DISMISSED = 'nalvoscribe:desktop-app-popup-dismissed'
const TITLE = 'Get the NalvoScribe desktop app'
const POINTS = [
  'The desktop app captures system audio, so you can record and transcribe calls on Google Meet, Zoom and more.',
  'Share prescription and notes with patients on WhatsApp',
]

/** In a browser: links to the desktop app, and promotes it once per browsing session. */
export function AppDownloadButton() {
  const system = useSystem()
  const { isOpen, dismiss } = useDesktopAppPopup()
  const download = () => void system.openExternal(settings.pages.download)
  // The button is an anchor and not a trigger, so a click opens the download page and doesn't
  // toggle the popup. onOpenChange therefore brings only requests to close, and dismiss can ignore
  // its argument.
  return (
    <Popover open={isOpen} onOpenChange={dismiss}>
      <Hint text="App download">
        <PopoverAnchor asChild>
          <Button variant="quiet" size="icon" aria-label="App download" onClick={download}>
            <MonitorDown />
          </Button>
        </PopoverAnchor>
      </Hint>
      <DesktopAppPopup onDownload={download} onClose={dismiss} />
    </Popover>
  )
}

function useDesktopAppPopup() {
  // Read once, on mount. Any stored value other than 'true' counts as not dismissed.
  const [isDismissed, setIsDismissed] = useState(() => getStorage().session.get(DISMISSED) === 'true')
  // Holds the popup back until the user's details are there and no full-screen loader is up.
  const isPageReady = useAppStore(
    (state) => state.loggedInUserDetails !== null && state.fullScreenLoaderCount === 0,
  )
  const isNarrow = useIsNarrowScreen()
  const dismiss = () => {
    // The state hides the popup now; the stored flag keeps it hidden after a remount or a reload.
    setIsDismissed(true)
    getStorage().session.set(DISMISSED, 'true')
  }
  // Worked out on each render, so a loader or a narrow window hides the popup without marking it
  // dismissed, and it can return afterwards.
  return { isOpen: isPageReady && !isNarrow && !isDismissed, dismiss }
}

function DesktopAppPopup({ onDownload, onClose }: { onDownload: () => void; onClose: () => void }) {
  // The popup opens unasked, so it must not take the focus from what the user is doing, nor close
  // because the focus moves elsewhere.
  return (
    <PopoverContent
      aria-label={TITLE}
      side="right"
      align="end"
      sideOffset={12}
      onOpenAutoFocus={(event) => event.preventDefault()}
      onFocusOutside={(event) => event.preventDefault()}
      className="flex w-80 flex-col gap-3 p-4"
    >
      <div className="flex items-center justify-between">
        <h2 className="font-semibold">{TITLE}</h2>
        <Button variant="quiet" size="icon-sm" aria-label="Close" className="-mr-2" onClick={onClose}>
          <X />
        </Button>
      </div>
      {POINTS.map((point) => (
        <p key={point} className="flex gap-2 text-ink-soft">
          <Check aria-hidden className="mt-0.5 size-4 shrink-0 text-success" />
          {point}
        </p>
      ))}
      <Button
        onClick={() => {
          onClose()
          onDownload()
        }}
      >
        See download options
      </Button>
      <p className="text-center text-xs text-ink-faint">
        Available for Windows & MacOS (Apple Silicon and Intel)
      </p>
    </PopoverContent>
  )
}
