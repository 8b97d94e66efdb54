/*
 * Shows at most one card at the bottom of the sidebar. SidebarBanner gathers the update step, the
 * WhatsApp status and the stored dismissal, and sidebarBannerFor turns them into a card
 * description or null. SidebarBannerCard draws that description without knowing which case it is:
 * the optional fields decide whether there is a badge, a progress bar, an action or a dismiss
 * button.
 */
import { ChevronRight, CircleCheck, Download, X } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { getStorage, useAppUpdates, useCapabilities, useWhatsAppStatus } from '@/core/platform'
import { Badge, Button, cn, Progress, Spinner, WhatsAppIcon } from '@/core/ui'
import { useOpenPage } from '../sidebar/open-page'
import { useUpdateState, type UpdateState } from './use-update-state'

interface BannerCardSpec {
  icon: ReactNode
  tone: 'info' | 'success'
  title: string
  badge?: string
  subtitle?: string
  /** 0 to 100; shown in place of the subtitle. */
  progress?: number
  /**
   * Without it the card is a disabled button and has no arrow.
   */
  onClick?: () => void
  onDismiss?: () => void
}

const PROMOTION_DISMISSED = 'wa_promo_banner_dismissed'

/** The card at the bottom of the sidebar: an update notice, or else the WhatsApp promotion. */
export function SidebarBanner({ isHidden }: { isHidden: boolean }) {
  const openPage = useOpenPage()
  const updates = useAppUpdates()
  const update = useUpdateState()
  const whatsApp = useWhatsAppStatus()
  const hasWhatsApp = useCapabilities().has('whatsapp-linked-device')
  // Local storage outlives the session, so a dismissed promotion stays away after a restart.
  const [isDismissed, setIsDismissed] = useState(() => getStorage().local.get(PROMOTION_DISMISSED) === 'true')
  // Waits for isKnown, so a user who is already connected doesn't see the promotion flash up
  // before the status arrives.
  const isPromotionDue = hasWhatsApp && whatsApp.isKnown && whatsApp.status !== 'connected' && !isDismissed

  const card = sidebarBannerFor(update, isPromotionDue, {
    install: () => void updates.install(),
    openIntegrations: () => openPage('/integrations?tab=apps'),
    dismiss() {
      setIsDismissed(true)
      getStorage().local.set(PROMOTION_DISMISSED, 'true')
    },
  })
  // isHidden drops only the card. The hooks above keep running, so an update step that arrives
  // meanwhile is there when the card returns.
  return card && !isHidden && <SidebarBannerCard {...card} />
}

/**
 * The order of the tests is the priority: an update card wins, and the promotion is reached only
 * when no update case returned. The actions come in as arguments, which keeps the choice free of
 * hooks and storage.
 */
function sidebarBannerFor(
  update: UpdateState | null,
  isPromotionDue: boolean,
  actions: Record<'install' | 'openIntegrations' | 'dismiss', () => void>,
): BannerCardSpec | null {
  // Both clickable update cards, "available" and "ready", call the same install action.
  const onClick = actions.install
  // An empty version matches no update case, so it falls through to the promotion.
  if (update?.step === 'available' && update.version)
    return {
      tone: 'info',
      icon: <Download />,
      title: `Update v${update.version}`,
      subtitle: 'New version available',
      onClick,
    }
  // Can't be clicked while the download runs. A percent of 0 still shows the bar, because the card
  // tests progress against undefined.
  if (update?.step === 'downloading')
    return { tone: 'info', icon: <Spinner />, title: 'Downloading update', progress: update.percent }
  if (update?.step === 'ready')
    return {
      tone: 'success',
      icon: <CircleCheck />,
      title: 'Update ready',
      subtitle: 'Restart to apply update',
      onClick,
    }
  if (update?.step === 'installing')
    return {
      tone: 'success',
      icon: <Spinner />,
      title: 'Restarting to update',
      subtitle: 'App will restart automatically',
    }
  if (!isPromotionDue) return null
  return {
    tone: 'success',
    icon: <WhatsAppIcon />,
    title: 'Send via WhatsApp',
    badge: 'FREE',
    subtitle: 'Share notes directly with patients',
    onClick: actions.openIntegrations,
    onDismiss: actions.dismiss,
  }
}

/**
 * Needs an entry for each tone of BannerCardSpec; the badge takes the same tone name.
 */
const TONES = {
  info: 'border-info-line bg-info-soft text-info-strong',
  success: 'border-success-line bg-success-soft text-success-strong',
}

function SidebarBannerCard({
  icon,
  tone,
  title,
  badge,
  subtitle,
  progress,
  onClick,
  onDismiss,
}: BannerCardSpec) {
  // The dismiss button is a sibling of the card's button, not its child: buttons can't be nested,
  // and this way dismissing doesn't also run the card's action.
  return (
    <div className={cn('relative m-2 shrink-0 rounded-lg border', TONES[tone])}>
      <button
        type="button"
        disabled={!onClick}
        onClick={onClick}
        className="flex w-full items-center gap-2 rounded-lg py-1.5 pr-1 pl-2 text-left text-xs [&>svg]:size-4 [&>svg]:shrink-0"
      >
        {icon}
        <span className="min-w-0 flex-1">
          <span className="flex items-center gap-1.5 font-semibold">
            <span className="truncate">{title}</span>
            {badge && (
              <Badge tone={tone} className="h-4 bg-surface px-1 text-[10px]">
                {badge}
              </Badge>
            )}
          </span>
          {progress === undefined ? (
            <span className="block text-[11px] text-ink-soft">{subtitle}</span>
          ) : (
            <Progress value={progress} aria-label={title} className="my-1 mr-1" />
          )}
        </span>
        {onClick && <ChevronRight aria-hidden />}
      </button>
      {onDismiss && (
        <Button
          variant="outline"
          size="icon-sm"
          aria-label={`Dismiss "${title}"`}
          onClick={onDismiss}
          className="absolute -top-2 -right-1.5 size-5 rounded-full"
        >
          <X className="size-3" />
        </Button>
      )}
    </div>
  )
}
