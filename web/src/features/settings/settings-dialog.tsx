/*
 * Shows the settings dialog: a menu at the left switches between the pages, and its last two
 * entries open external pages instead. The dialog component holds the current page and the desktop
 * widget's settings, so both outlive a page change. The user defaults page is rendered whichever
 * page is current and puts its save function in a ref. Through that ref, the callback given to the
 * widget hook can save the user defaults as well before the dialog closes.
 */
import {
  AppWindow,
  ChevronRight,
  ExternalLink,
  ListOrdered,
  Printer,
  ShieldCheck,
  SlidersHorizontal,
  type LucideIcon,
} from 'lucide-react'
import { useRef, useState } from 'react'
import { useNavigate } from 'react-router'
import { getHubHost } from '@/core/hosts'
import { getStorage, useCapabilities, useSystem } from '@/core/platform'
import { settings } from '@/core/settings'
import { cn, Dialog, DialogContent } from '@/core/ui'
import { invalidateQueueConfig } from '@/features/queue'
import { DesktopDownloadPanel } from './desktop-widget/desktop-download-panel'
import { DesktopWidgetPanel } from './desktop-widget/desktop-widget-panel'
import { useDesktopWidgetSettings } from './desktop-widget/use-desktop-widget-settings'
import { PrintLayoutPage } from './print-layout-page'
import { UserDefaultsPage, type SaveDefaults } from './user-defaults/user-defaults-page'

/**
 * The order here is the order in the menu. A new entry gets its menu item and heading from this
 * table, but its content needs a branch of its own in SettingsDialog; without one, the page is
 * blank below the heading.
 */
const PAGES = {
  'user-defaults': { label: 'User Defaults', Icon: SlidersHorizontal },
  'customise-print-settings': { label: 'Customise Print Settings', Icon: Printer },
  'desktop-widget': { label: 'Desktop Widget', Icon: AppWindow },
}
type SettingsPageId = keyof typeof PAGES

/** Keep it mounted while closed: it remembers its page and an unsaved shortcut. */
export function SettingsDialog({
  open,
  onOpenChange,
}: {
  open: boolean
  onOpenChange: (open: boolean) => void
}) {
  const navigate = useNavigate()
  // Decides only what the desktop widget page shows, the settings or the download panel. Its menu
  // entry is there in both cases.
  const hasDesktopSettings = useCapabilities().has('desktop-settings')
  const [page, setPage] = useState<SettingsPageId>('user-defaults')
  // Filled by UserDefaultsPage. It is read when the widget's callback runs, not during render, so
  // the callback gets the save function of the latest render.
  const saveDefaults = useRef<SaveDefaults>(null)
  // For the doctor, "Save changes" means those on the other page, too
  const widget = useDesktopWidgetSettings(() => {
    // The save closes the dialog itself, through onClose, and only if it succeeds: after a failure
    // the dialog stays open with the edits in place. With nothing to save, the dialog is closed
    // directly.
    if (saveDefaults.current) void saveDefaults.current()
    else onOpenChange(false)
  })

  // Handles the dialog's own dismissals as well as the Cancel buttons, so that none of them leaves
  // the widget waiting for a shortcut.
  function changeOpen(next: boolean) {
    widget.shortcut.cancelListening()
    onOpenChange(next)
  }
  const close = () => changeOpen(false)

  // The shortcut's state belongs to the dialog, not to the widget panel. Unmounting the panel
  // would therefore not end the listening, and keys pressed on another page could still be taken
  // as the shortcut.
  function showPage(next: SettingsPageId) {
    widget.shortcut.cancelListening()
    setPage(next)
  }

  // The flag is stored before the navigation starts, so it is already there when the integrations
  // page renders.
  function connectWhatsApp() {
    close()
    getStorage().session.set('open_whatsapp_setup', 'true')
    void navigate('/integrations')
  }

  return (
    <Dialog open={open} onOpenChange={changeOpen}>
      <DialogContent
        title="Settings"
        hideTitle
        size="xl"
        style={{ height: '42rem' }}
        className="flex overflow-hidden rounded-[inherit] p-0"
      >
        <SettingsMenu page={page} onShow={showPage} />
        <div className="flex min-w-0 flex-1 flex-col">
          <h2 className="flex h-14 shrink-0 items-center gap-1.5 px-5 font-semibold">
            <span className="font-normal text-ink-soft">Settings</span>
            <ChevronRight aria-hidden className="size-4 text-ink-faint" />
            {PAGES[page].label}
          </h2>
          <UserDefaultsPage isShown={page === 'user-defaults'} saveRef={saveDefaults} onClose={close} />
          {page === 'customise-print-settings' && <PrintLayoutPage />}
          {page === 'desktop-widget' &&
            (hasDesktopSettings ? (
              <DesktopWidgetPanel widget={widget} onConnectWhatsApp={connectWhatsApp} onCancel={close} />
            ) : (
              <DesktopDownloadPanel />
            ))}
        </div>
      </DialogContent>
    </Dialog>
  )
}

/**
 * Only the entries from PAGES call onShow. The external ones leave the current page and the open
 * dialog as they are. The cast is needed because Object.entries widens the ids to string.
 */
function SettingsMenu({ page, onShow }: { page: SettingsPageId; onShow: (page: SettingsPageId) => void }) {
  const system = useSystem()

  // Invalidates at the click, since nothing here learns when the user is done with the external
  // page.
  function openQueueConfig() {
    invalidateQueueConfig()
    void system.openExternal(`${getHubHost()}/account/onboarding/queuetest/`)
  }

  return (
    <nav aria-label="Settings" className="w-60 shrink-0 space-y-0.5 border-r bg-sunken p-2.5">
      {Object.entries(PAGES).map(([id, entry]) => (
        <MenuEntry key={id} {...entry} isCurrent={id === page} onClick={() => onShow(id as SettingsPageId)} />
      ))}
      <MenuEntry label="Update Queue Config" Icon={ListOrdered} isExternal onClick={openQueueConfig} />
      <MenuEntry
        label="Data & Privacy"
        Icon={ShieldCheck}
        isExternal
        onClick={() => void system.openExternal(`${settings.accountConsole}/settings/privacy/`)}
      />
    </nav>
  )
}

interface MenuEntryProps {
  label: string
  Icon: LucideIcon
  isCurrent?: boolean
  /**
   * Adds the trailing icon only; what is opened is up to onClick.
   */
  isExternal?: boolean
  onClick: () => void
}

function MenuEntry({ label, Icon, isCurrent, isExternal, onClick }: MenuEntryProps) {
  return (
    <button
      type="button"
      aria-current={isCurrent ? 'page' : undefined}
      onClick={onClick}
      className={cn(
        'flex h-9 w-full items-center gap-2 rounded-md px-2.5 whitespace-nowrap transition-colors focus-visible:-outline-offset-2',
        isCurrent
          ? 'bg-primary/10 font-medium text-foreground-primary-default'
          : 'text-ink-soft hover:bg-hover',
      )}
    >
      <Icon aria-hidden className="size-4 shrink-0" />
      {label}
      {isExternal && <ExternalLink aria-hidden className="ml-auto size-3.5 text-ink-faint" />}
    </button>
  )
}
