/*
 * Offers the desktop installer that matches the browser's operating system. The system is read
 * from the user agent once, when the module loads, and that one value picks the link, the icon,
 * the button text and the version note, so they cannot disagree.
 */
import { Apple, Grid2x2 } from 'lucide-react'
import { settings } from '@/core/settings'
import { Button, LogoMark } from '@/core/ui'
import { SettingsPage } from '../settings-layout'

/**
 * The keys double as display text in "Download for ...", so renaming one changes the button as
 * well as the lookup.
 */
const DESKTOP_INSTALLER_URLS = {
  macOS: `${settings.updateServer}/nalvoscribe/latest/NalvoScribe.dmg`,
  Windows: `${settings.updateServer}/nalvoscribe/latest/NalvoScribe%20Setup.exe`,
}
/**
 * Any user agent without "Macintosh" gets the Windows installer, Linux included.
 */
const os = navigator.userAgent.includes('Macintosh') ? 'macOS' : 'Windows'

/** What a plain browser shows instead of the desktop preferences. */
export function DesktopDownloadPanel() {
  return (
    <SettingsPage className="grid place-items-center">
      <div className="flex max-w-sm flex-col items-center gap-3 text-center">
        <span className="rounded-xl bg-primary/10 p-3">
          <LogoMark className="size-10" />
        </span>
        <h3 className="text-base font-semibold">Download NalvoScribe for Desktop</h3>
        <p className="text-ink-soft">
          Runs natively on desktop, supports teleconsultations, requires no browser, and syncs instantly
          across devices.
        </p>
        <Button asChild className="w-full">
          <a href={DESKTOP_INSTALLER_URLS[os]} target="_blank" rel="noopener noreferrer">
            {os === 'macOS' ? <Apple /> : <Grid2x2 />}
            Download for {os}
          </a>
        </Button>
        <p className="text-xs text-ink-faint">
          {os === 'macOS' ? 'Optimized for macOS 12 and above' : 'Optimized for Windows 10 and above'}
        </p>
      </div>
    </SettingsPage>
  )
}
