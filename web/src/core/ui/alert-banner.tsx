/*
 * Draws a message as an alert box, with an optional icon, list and action. `AlertBanner` takes all
 * of it as props, while `GlobalWarningBanner` reads the same props from the app store and renders
 * nothing as long as the message is empty.
 */
import { CircleAlert, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { useAppStore } from '@/core/store'
import { cn } from './cn'
import { MessageBody } from './message-body'

const icons = { warning: <TriangleAlert />, error: <CircleAlert /> }

interface AlertBannerProps {
  message: ReactNode
  type?: 'warning' | 'error'
  Icon?: ReactNode
  listHeader?: string
  listItems?: readonly string[]
  ActionComponent?: ReactNode
}

export function AlertBanner({
  message,
  type,
  Icon,
  listHeader,
  listItems,
  ActionComponent,
}: AlertBannerProps) {
  // Without a `type` the box has the danger colours but no icon, since the default icon is looked
  // up by type. An `Icon` that is passed in replaces the default.
  return (
    <div
      role="alert"
      data-no-print
      className={cn(
        'flex items-start gap-2.5 rounded-lg border px-3 py-2.5',
        type === 'warning'
          ? 'border-warning-line bg-warning-soft text-warning-strong'
          : 'border-danger-line bg-danger-soft text-danger-strong',
      )}
    >
      <MessageBody
        icon={Icon ?? (type && icons[type])}
        title={message}
        description={listHeader}
        listItems={listItems}
        action={ActionComponent}
      />
    </div>
  )
}

/** Shows the store's warning regardless of its screen, so mount it only while `warningScreen` matches yours. */
export function GlobalWarningBanner() {
  // The selector builds a new object each time. `useShallow` compares its fields, so the banner
  // renders again only when one of them changes.
  const warning = useAppStore(
    useShallow((state): AlertBannerProps => ({
      message: state.warningMessage,
      type: state.warningType === 'error' ? 'error' : 'warning',
      Icon: state.warningIcon,
      listHeader: state.warningListHeader,
      listItems: state.warningListItems,
      ActionComponent: state.warningAction,
    })),
  )
  return warning.message ? <AlertBanner {...warning} /> : null
}
