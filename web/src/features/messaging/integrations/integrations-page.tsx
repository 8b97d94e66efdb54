/*
 * Shows the integrations as searchable cards under two tabs, one for the app's own WhatsApp entry
 * and one for the clinic systems fetched from the service. The outer component turns the address
 * into a remount key and a starting tab, and the inner one holds the search text and whether the
 * linking dialog is open. Both tabs draw their cards through the same helper, so one search text
 * filters them both.
 */
import { Sparkles } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useLocation } from 'react-router'
import { DesktopOnly, getStorage, useCapabilities } from '@/core/platform'
import {
  Button,
  Notice,
  onDemand,
  PageHeader,
  SearchField,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
  WhatsAppIcon,
} from '@/core/ui'
import { IntegrationCard } from './integration-card'
import { CARD_GRID, IntegrationCardsSkeleton } from './integrations-skeleton'
import { useEmrIntegrations, type Integration } from './use-emr-integrations'

/**
 * Loaded when first shown, which keeps the QR code library out of the page's own bundle.
 */
const WhatsAppConnectDialog = onDemand(async () => (await import('./connect-dialog')).WhatsAppConnectDialog)

/**
 * Built in, so this card shows without a request. Its `link_status` is only there to satisfy the
 * type: `actionType` sends the card to the control that reads the live status.
 */
const APP_INTEGRATIONS: Integration[] = [
  {
    id: 'whatsapp',
    name: 'WhatsApp via Linked Device',
    description: 'Send prescriptions and clinical notes directly to your patients via WhatsApp.',
    icon: <WhatsAppIcon className="size-8 text-[#25D366]" />,
    integration_status: 'available',
    link_status: 'disabled',
    actionType: 'whatsapp_setup',
    tags: ['Free'],
  },
]

/** Set by the settings dialog, to start linking at once. */
const SETUP_FLAG = 'open_whatsapp_setup'

/**
 * Every navigation to this page resets it, even one from the page itself: it may name a tab, or come with the
 * flag.
 */
export function IntegrationsPage() {
  // The router gives each navigation a new key, even one to the same address. As React's key it
  // discards the search text, the open dialog and the chosen tab.
  const { key, search } = useLocation()
  return <Integrations key={key} wantsEmr={new URLSearchParams(search).get('tab') === 'emr'} />
}

function Integrations({ wantsEmr }: { wantsEmr: boolean }) {
  // Without this capability the page starts on the clinic systems, whatever tab was asked for.
  const hasWhatsApp = useCapabilities().has('whatsapp-linked-device')
  const emr = useEmrIntegrations()
  const [search, setSearch] = useState('')
  // Only read here and removed in the effect below. React may run an initializer twice in
  // development, and removing the flag here would make the second run miss it.
  const [isLinking, setIsLinking] = useState(() => getStorage().session.get(SETUP_FLAG) === 'true')
  useEffect(() => getStorage().session.remove(SETUP_FLAG), [])

  // An empty search matches every name, since every string includes the empty one. "HOSP" and
  // "hosp" find the same cards.
  const cards = (integrations: Integration[]) => (
    <ul className={CARD_GRID}>
      {integrations
        .filter(({ name }) => name.toLowerCase().includes(search.toLowerCase()))
        .map((integration) => (
          <IntegrationCard
            key={integration.id}
            integration={integration}
            onToggleIntegration={emr.toggleIntegration}
            onWhatsappSetupOpen={() => setIsLinking(true)}
          />
        ))}
    </ul>
  )

  // `defaultValue` only counts when the tabs mount, which is why a new `tab` in the address needs
  // the remount above. While the list loads or after it failed, `integrations` is empty, so the
  // skeleton or the notice stands alone. The linking dialog is unmounted on closing and therefore
  // starts at the instructions next time.
  return (
    <div className="@container">
      <PageHeader title="Integrations" />
      <Tabs defaultValue={hasWhatsApp && !wantsEmr ? 'apps' : 'emr'} className="space-y-4 p-5">
        <section className="rounded-lg border border-primary/20 bg-primary/5 px-5 py-4">
          <p className="flex items-center gap-1.5 text-xs font-medium text-foreground-primary-default">
            <Sparkles aria-hidden className="size-3.5" />
            Supercharge your workflow
          </p>
          <h2 className="mt-1 text-lg font-semibold">Connect your favorite tools</h2>
          <p className="text-ink-soft">
            Integrate NalvoScribe with your existing healthcare systems. Automate documentation and streamline
            your clinical workflow.
          </p>
        </section>
        <div className="flex flex-wrap items-end justify-between gap-3">
          <DesktopOnly>
            <TabsList>
              <TabsTrigger value="apps">Apps & Channels</TabsTrigger>
              <TabsTrigger value="emr">EMR/HIS Integrations</TabsTrigger>
            </TabsList>
          </DesktopOnly>
          <SearchField
            placeholder="Search integrations..."
            value={search}
            onChange={setSearch}
            className="w-64"
          />
        </div>
        <DesktopOnly>
          <TabsContent value="apps">{cards(APP_INTEGRATIONS)}</TabsContent>
        </DesktopOnly>
        <TabsContent value="emr">
          {emr.isLoading && <IntegrationCardsSkeleton />}
          {emr.error && (
            <Notice
              tone="danger"
              title={emr.error.message}
              action={
                <Button variant="outline" size="sm" onClick={() => void emr.refetch()}>
                  Try again
                </Button>
              }
            />
          )}
          {cards(emr.integrations)}
        </TabsContent>
      </Tabs>
      {isLinking && <WhatsAppConnectDialog onClose={() => setIsLinking(false)} />}
    </div>
  )
}
