/*
 * Draws one integration as a card and picks the control at its bottom. The WhatsApp card gets a
 * control driven by the live link status, while the others get a button driven by the statuses in
 * their own entry. Changes go up through callbacks or straight to the platform adapter, so the
 * card keeps no state of its own.
 */
import { Check, Clock, Headphones, Phone } from 'lucide-react'
import { useWhatsApp, useWhatsAppStatus } from '@/core/platform'
import { openSupportChat } from '@/core/startup'
import { Badge, Button, toast } from '@/core/ui'
import type { Integration } from './use-emr-integrations'

interface IntegrationCardProps {
  integration: Integration
  /**
   * Receives the integration's id, since one handler serves the whole list.
   */
  onToggleIntegration: (id: string) => void
  onWhatsappSetupOpen: () => void
}

export function IntegrationCard({
  integration,
  onToggleIntegration,
  onWhatsappSetupOpen,
}: IntegrationCardProps) {
  // An icon given as text is taken as an image URL and an element is rendered as it is. Empty text
  // leaves the box blank instead of producing an image without a source.
  const { id, name, description, icon, tags, integration_status } = integration
  return (
    <li aria-label={name} className="flex flex-col gap-3 rounded-lg border bg-surface p-4 shadow-card">
      <div className="flex items-start gap-1.5">
        <div className="mr-auto grid size-12 shrink-0 place-items-center overflow-hidden rounded-lg bg-sunken text-xs">
          {typeof icon === 'string' && icon ? (
            <img src={icon} alt={name} className="size-12 object-contain" />
          ) : (
            icon
          )}
        </div>
        <div className="flex flex-wrap justify-end gap-1.5">
          {integration_status === 'available' && (
            <Badge tone="success">
              <Check aria-hidden />
              Available
            </Badge>
          )}
          {integration_status === 'coming_soon' && (
            <Badge tone="warning">
              <Clock aria-hidden />
              Coming Soon
            </Badge>
          )}
          {tags?.map((tag) => (
            <Badge key={tag}>{tag}</Badge>
          ))}
        </div>
      </div>
      <div className="flex-1">
        <h3 className="font-semibold">{name}</h3>
        <p className="mt-0.5 text-ink-soft">{description}</p>
      </div>
      {integration.actionType === 'whatsapp_setup' ? (
        <WhatsAppLink onEnable={onWhatsappSetupOpen} />
      ) : (
        <EmrButton integration={integration} onToggle={() => onToggleIntegration(id)} />
      )}
    </li>
  )
}

/**
 * Ignores the entry's `link_status`: the account can also be unlinked from the phone, so the
 * adapter's status decides.
 */
function WhatsAppLink({ onEnable }: { onEnable: () => void }) {
  const whatsApp = useWhatsApp()
  const { status, phoneNumber } = useWhatsAppStatus()
  // Any status other than connected offers Enable, including one in the middle of connecting.
  if (status !== 'connected') return <Button onClick={onEnable}>Enable</Button>
  // Without an adapter the whole chain is skipped, `catch` included. The button isn't switched
  // here after a success; it changes when the status does.
  const unlink = () =>
    whatsApp?.disconnect().catch(() => toast.error('Could not unlink WhatsApp. Please try again.'))
  return (
    <>
      {phoneNumber && (
        <div className="flex items-center gap-2.5 rounded-md border bg-sunken px-3 py-2">
          <Phone aria-hidden className="size-4 text-ink-soft" />
          <div className="mr-auto">
            <p className="text-xs text-ink-soft">Linked Number</p>
            <p className="font-medium tabular-nums">{phoneNumber}</p>
          </div>
          <p className="flex items-center gap-1.5 text-xs font-medium text-success-strong">
            <span className="size-2 rounded-full bg-success" />
            Active
          </p>
        </div>
      )}
      <Button variant="outline" onClick={() => void unlink()}>
        Disable
      </Button>
    </>
  )
}

/**
 * The checks run from the most to the least restrictive, so an entry that is coming soon stays
 * disabled whatever its link status says.
 */
function EmrButton({ integration, onToggle }: { integration: Integration; onToggle: () => void }) {
  // Tests for anything but available, because the service's statuses are not validated: an unknown
  // or absent one ends up here too.
  if (integration.integration_status !== 'available')
    return (
      <Button variant="outline" disabled>
        <Clock />
        Coming Soon
      </Button>
    )
  // Such an entry can't be toggled by the doctor. When the support chat reports that it didn't
  // open, the toast tells them so.
  if (integration.link_status === 'contact_support')
    return (
      <Button
        variant="outline"
        onClick={() => openSupportChat() || toast.info('The support chat is not available.')}
      >
        <Headphones />
        Contact Support
      </Button>
    )
  const isEnabled = integration.link_status === 'enabled'
  return (
    <Button variant={isEnabled ? 'outline' : 'primary'} onClick={onToggle}>
      {isEnabled ? 'Disable' : 'Enable'}
    </Button>
  )
}
