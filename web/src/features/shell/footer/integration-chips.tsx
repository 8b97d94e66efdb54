/*
 * Footer shortcuts to two tabs of the integrations page. IntegrationChips picks the chips to show
 * from the clinics and the capability, and the green one from the URL. Chip writes the same tab
 * parameter that IntegrationChips reads back after the page has opened.
 */
import type { ReactNode } from 'react'
import { useLocation } from 'react-router'
import { Capability, useWhatsAppStatus } from '@/core/platform'
import { Badge, WhatsAppIcon } from '@/core/ui'
import { useBusinessConfig } from '@/features/queue'
import { useOpenPage } from '../sidebar/open-page'

const connectedDot = <span role="img" aria-label="Connected" className="size-1.5 rounded-full bg-success" />

export function IntegrationChips() {
  const { pathname, search } = useLocation()
  const hasClinics = useBusinessConfig().clinics.length > 0
  // Green marks a tab, not a connection: at /integrations?tab=apps the WhatsApp chip is green, and
  // anywhere else the EMR chip is, even on other pages.
  const isOnAppsTab =
    pathname.startsWith('/integrations') && new URLSearchParams(search).get('tab') === 'apps'
  // With no chip inside, empty:hidden removes the row together with its padding.
  return (
    <div className="flex gap-1.5 px-1 pb-2 empty:hidden">
      {hasClinics && (
        <Chip tab="emr" isGreen={!isOnAppsTab}>
          {connectedDot}
          EMR
        </Chip>
      )}
      <Capability id="whatsapp-linked-device">
        <WhatsAppFooterChip isGreen={isOnAppsTab} />
      </Capability>
    </div>
  )
}

function WhatsAppFooterChip({ isGreen }: { isGreen: boolean }) {
  // The connection changes only the dot or icon, never the chip's colour.
  const isConnected = useWhatsAppStatus().status === 'connected'
  return (
    <Chip tab="apps" isGreen={isGreen}>
      {isConnected ? connectedDot : <WhatsAppIcon />}
      WhatsApp
    </Chip>
  )
}

function Chip({ tab, isGreen, children }: { tab: string; isGreen: boolean; children: ReactNode }) {
  const openPage = useOpenPage()
  return (
    <button type="button" className="flex rounded-full" onClick={() => openPage(`/integrations?tab=${tab}`)}>
      <Badge tone={isGreen ? 'success' : 'neutral'} className="h-6 gap-1.5 rounded-full px-2">
        {children}
      </Badge>
    </button>
  )
}
