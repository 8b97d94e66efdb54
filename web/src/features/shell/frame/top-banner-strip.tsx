import { useEffect } from 'react'
import { useAppStore } from '@/core/store'
import { Notice } from '@/core/ui'

/** The store's banner, across the top of the window. */
export function TopBannerStrip() {
  const isShown = useAppStore((state) => Boolean(state.bannerTitle))
  // Each banner gets a timer of its own, even with the same time-out as the one before.
  const number = useAppStore((state) => state.bannerNumber)
  return isShown && <Banner key={number} />
}

function Banner() {
  const title = useAppStore((state) => state.bannerTitle)
  const subtitle = useAppStore((state) => state.bannerSubtitle)
  const action = useAppStore((state) => state.bannerActionComponent)
  const showBannerCrossIcon = useAppStore((state) => state.showBannerCrossIcon ?? true)
  const bannerTimeout = useAppStore((state) => state.bannerTimeout)
  const clearBannerInfo = useAppStore((state) => state.clearBannerInfo)
  useEffect(() => {
    if (!bannerTimeout) return
    const timer = setTimeout(clearBannerInfo, bannerTimeout)
    return () => clearTimeout(timer)
  }, [bannerTimeout, clearBannerInfo])
  return (
    <Notice
      tone="warning"
      title={title}
      action={action}
      onDismiss={showBannerCrossIcon ? clearBannerInfo : undefined}
      className="shrink-0 rounded-none border-x-0 border-t-0 px-4"
    >
      {subtitle}
    </Notice>
  )
}
