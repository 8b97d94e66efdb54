import { CircleCheck, TriangleAlert } from 'lucide-react'
import { useShallow } from 'zustand/react/shallow'
import { useAppStore } from '@/core/store'
import { SessionToastCard } from '@/core/ui'

const SCREENS = ['start_session', 'recording', 'template', 'output_summary']
const VARIANTS = { error: 'destructive', success: 'success', warning: 'warning' } as const

/** The store's warning, if it concerns a session. */
export function WarningToast() {
  const { screen, type, ...warning } = useAppStore(
    useShallow((state) => ({
      screen: state.warningScreen ?? '',
      type: state.warningType ?? 'warning',
      title: state.warningMessage,
      description: state.warningListHeader,
      listItems: state.warningListItems,
      actionComponent: state.warningAction,
      autoCloseMs: state.warningAutoCloseMs,
      onClose: state.clearWarningInfo,
    })),
  )
  if (!warning.title || !SCREENS.includes(screen)) return null
  return (
    <div
      data-no-print
      // Moves up when the open note shows its "Try again" in the same place
      className="pointer-events-none absolute inset-x-0 bottom-5 z-30 flex justify-center px-6 [[role=tabpanel]:not([hidden]):has([data-save-notice])~&]:bottom-16"
    >
      <SessionToastCard
        key={warning.title}
        variant={VARIANTS[type]}
        icon={type === 'success' ? <CircleCheck /> : <TriangleAlert />}
        {...warning}
      />
    </div>
  )
}
