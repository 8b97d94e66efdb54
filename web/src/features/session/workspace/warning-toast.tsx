/*
 * Turns the warning fields of the app store into one toast and renders nothing itself. The
 * selected fields feed an effect that shows the card, and the effect's cleanup dismisses it when
 * the warning changes or the component unmounts.
 */
import { CircleCheck, TriangleAlert } from 'lucide-react'
import { useEffect } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { useAppStore } from '@/core/store'
import { SessionToastCard, toast } from '@/core/ui'

const SCREENS = ['start_session', 'recording', 'template', 'output_summary']
const VARIANTS = { error: 'destructive', success: 'success', warning: 'warning' } as const
const TOAST_ID = 'session-warning'

/** Shows the store's warning among the other messages, if it concerns a session. */
export function WarningToast() {
  // `useShallow` keeps the same object while the fields are equal. Without it, unrelated store
  // updates would rerun the effect, dismissing and reshowing the toast.
  const warning = useAppStore(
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
  useEffect(() => {
    const { screen, type, ...card } = warning
    // A warning without a title, or for a screen outside the list, shows nothing.
    if (!card.title || !SCREENS.includes(screen)) return undefined
    const icon = type === 'success' ? <CircleCheck /> : <TriangleAlert />
    toast.custom(
      <SessionToastCard key={card.title} variant={VARIANTS[type]} icon={icon} {...card} />,
      TOAST_ID,
    )
    return () => toast.dismiss(TOAST_ID)
  }, [warning])
  return null
}
