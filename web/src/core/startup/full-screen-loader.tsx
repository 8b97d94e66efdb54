/*
 * Shows a status screen over the whole viewport and counts itself in the app store for as long as
 * it is mounted.
 */
import { useLayoutEffect } from 'react'
import { useAppStore } from '../store'
import { LogoMark } from '../ui/logo'

/** Covers the page while the application starts up. Hints elsewhere wait until none is shown. */
export function FullScreenLoader() {
  // The returned decrement runs on unmount and pairs with the increment. Counting lets loaders
  // overlap: with two mounted, removing one still leaves 1.
  useLayoutEffect(() => {
    const { incrementFullScreenLoaderCount, decrementFullScreenLoaderCount } = useAppStore.getState()
    incrementFullScreenLoaderCount()
    return decrementFullScreenLoaderCount
  }, [])
  return (
    <div
      role="status"
      className="fixed inset-0 z-40 flex flex-col items-center justify-center gap-5 bg-canvas text-ink-soft"
    >
      <span className="relative grid place-items-center">
        <span className="absolute size-24 animate-logo-glow rounded-full bg-primary/25 blur-2xl" />
        <LogoMark moving className="relative size-12" />
      </span>
      Setting up your Scribe...
    </div>
  )
}
