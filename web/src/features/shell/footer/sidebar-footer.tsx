/*
 * Footer of the sidebar: a row of icon buttons with a profile menu, page links, the app download
 * and a help menu. SidebarFooter holds which menu is open and gives both panels the row as their
 * anchor. Entries that open a page, a dialog or the logout prompt go through closeMenuAnd, which
 * closes the menu before it runs the action. The dialogs come ready-made from useSidebarDialogs
 * and are rendered here, next to the row.
 */
import {
  ArrowLeftRight,
  Blocks,
  Brain,
  Bug,
  CircleHelp,
  ExternalLink,
  LayoutTemplate,
  LogOut,
  MessageSquare,
  Settings,
  Sparkles,
} from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { useLocation } from 'react-router'
import { SWITCH_WORKSPACE_URL } from '@/core/app-constants'
import { AnalyticsEventType } from '@/core/enums'
import { useSystem, WebOnly } from '@/core/platform'
import { settings } from '@/core/settings'
import { openSupportChat, useAiMemoryEnabled } from '@/core/startup'
import { useAppStore } from '@/core/store'
import { Avatar, Button, cn, Hint, toast } from '@/core/ui'
import { requestLogout } from '../logout-prompt'
import { trackSidebarClick, useOpenPage } from '../sidebar/open-page'
import { AppDownloadButton } from './app-download-button'
import { IntegrationChips } from './integration-chips'
import { SidebarMenuItem, SidebarMenuPanel } from './sidebar-menu'
import { useSidebarDialogs } from './use-sidebar-dialogs'

type Menu = 'profile' | 'help'

/**
 * Shared by the button of the current page and the help button while its menu is open.
 */
const highlighted = 'bg-primary/10 text-foreground-primary-default'

export function SidebarFooter({ isCollapsed }: { isCollapsed: boolean }) {
  const { pathname } = useLocation()
  const openPage = useOpenPage()
  const system = useSystem()
  const isMemoryEnabled = useAiMemoryEnabled()
  const { dialogs, openSettings, openMemory } = useSidebarDialogs()
  // One value for both menus, so they can't be open at the same time.
  const [openMenu, setOpenMenu] = useState<Menu | null>(null)
  // State and not a ref, because the panels need another render to receive the row once it is in
  // the DOM.
  const [buttonRow, setButtonRow] = useState<HTMLElement | null>(null)
  // Without user details the fallback object leaves these undefined, so the name becomes "Dr" and
  // the initials stay empty.
  const { s, fn, mn, ln, 'w-n': workspaceName } = useAppStore((state) => state.loggedInUserDetails) ?? {}
  // Empty parts are left out, so no double spaces appear: with only fn "ab" and ln "cd" the name
  // is "Dr ab cd" and the initials are "AC".
  const name = [s || 'Dr', fn, mn, ln].filter(Boolean).join(' ')
  const initials = `${fn?.[0] ?? ''}${ln?.[0] ?? ''}`.toUpperCase()

  // The props both panels share, to be spread into each with its own key.
  const menu = (which: Menu) => ({
    anchor: buttonRow,
    isCollapsed,
    isOpen: openMenu === which,
    // A menu may close only itself. If "help" has just been opened and the profile panel then
    // reports its own closing, open is "help" and not "profile", so the help menu stays.
    onOpenChange: (isOpen: boolean) => setOpenMenu((open) => (isOpen ? which : open === which ? null : open)),
  })
  // Returns a click handler whose order matters: the menu's button can be found only while it is
  // still marked as expanded, so the focus moves first, then the menu closes, then the action
  // runs. With no menu open the first two steps change nothing, which lets the page buttons use it
  // too.
  const closeMenuAnd = (action: () => void) => () => {
    // A dialog returns the focus to where it was, and the menu's entry is gone by then.
    buttonRow?.querySelector<HTMLElement>('[aria-expanded=true]')?.focus()
    setOpenMenu(null)
    action()
  }
  // Called as a function and not used as a component: a component defined in here would be a new
  // type on each render and remount its button. The path is matched as a prefix, so "/template/1"
  // also highlights the Templates button.
  const pageButton = (label: string, icon: ReactNode, path: string, event: AnalyticsEventType) => (
    <Hint text={label} side={isCollapsed ? 'right' : 'top'}>
      <Button
        variant="quiet"
        size="icon"
        aria-label={label}
        aria-current={pathname.startsWith(path) ? 'page' : undefined}
        className={cn(pathname.startsWith(path) && highlighted)}
        onClick={closeMenuAnd(() => {
          // Counts each click, even when that page is already open.
          trackSidebarClick(event)
          openPage(path)
        })}
      >
        {icon}
      </Button>
    </Hint>
  )
  // Runs without closeMenuAnd, as does showChat, so neither changes openMenu.
  const showChangelog = () => {
    trackSidebarClick(AnalyticsEventType.WHATS_NEW)
    void system.openExternal(settings.pages.changelog)
  }
  const showChat = () => {
    // A falsy result means that no chat opened, and the toast then gives the click a visible
    // answer.
    if (!openSupportChat()) toast.info("The support chat isn't available.")
  }

  // The dialogs stand outside the menu panels, so closing a menu doesn't unmount the dialog its
  // entry has just opened. The chips are left out of the collapsed rail, where the buttons are
  // stacked in a column.
  return (
    <footer className="mt-auto shrink-0 border-t p-2">
      {!isCollapsed && <IntegrationChips />}
      <div ref={setButtonRow} className={cn('flex items-center gap-1', isCollapsed && 'flex-col')}>
        <SidebarMenuPanel
          {...menu('profile')}
          label={name}
          trigger={
            <Button variant="quiet" size="icon" onClick={() => trackSidebarClick(AnalyticsEventType.PROFILE)}>
              <Avatar className="size-7 rounded-sm">{initials}</Avatar>
              <span className="sr-only">{name}</span>
            </Button>
          }
          header={
            <>
              <Avatar>{initials}</Avatar>
              <div className="min-w-0">
                <p className="truncate">{name}</p>
                {workspaceName && (
                  <p className="truncate text-xs font-normal text-ink-soft">{workspaceName}</p>
                )}
              </div>
            </>
          }
        >
          <SidebarMenuItem icon={<Settings />} label="User Defaults" onClick={closeMenuAnd(openSettings)} />
          {isMemoryEnabled && (
            <SidebarMenuItem icon={<Brain />} label="Memory" onClick={closeMenuAnd(openMemory)} />
          )}
          <WebOnly>
            <SidebarMenuItem
              icon={<ArrowLeftRight />}
              label="Switch workspace"
              onClick={() => window.location.assign(SWITCH_WORKSPACE_URL)}
            />
          </WebOnly>
          <hr className="-mx-1 my-1" />
          <SidebarMenuItem
            icon={<LogOut />}
            label="Log out"
            variant="destructive"
            onClick={closeMenuAnd(requestLogout)}
          />
        </SidebarMenuPanel>
        {pageButton('Templates', <LayoutTemplate />, '/template', AnalyticsEventType.TEMPLATES)}
        {pageButton('Integrations', <Blocks />, '/integrations', AnalyticsEventType.INTEGRATIONS)}
        <WebOnly>
          <AppDownloadButton />
        </WebOnly>
        <SidebarMenuPanel
          {...menu('help')}
          label="Help"
          header="Help & Support"
          trigger={
            <Button
              variant="quiet"
              size="icon"
              aria-label="Help"
              className={cn(!isCollapsed && 'ml-auto', openMenu === 'help' && highlighted)}
            >
              <CircleHelp />
            </Button>
          }
        >
          <SidebarMenuItem
            icon={<Sparkles />}
            label="What's new"
            trailing={<ExternalLink className="size-3.5" />}
            onClick={showChangelog}
          />
          <SidebarMenuItem icon={<Bug />} label="Report an issue" onClick={showChat} />
          <SidebarMenuItem icon={<MessageSquare />} label="Share your feedback" onClick={showChat} />
        </SidebarMenuPanel>
      </div>
      {dialogs}
    </footer>
  )
}
