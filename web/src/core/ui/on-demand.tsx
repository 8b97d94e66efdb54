import { lazy, Suspense, useState, type ComponentType, type ReactNode } from 'react'

/**
 * A component whose code is loaded when it is first rendered or preloaded:
 *
 *     const Dialog = onDemand(async () => (await import('./dialog')).Dialog)
 *
 * Unlike `lazy()`, it renders at once when the code is already there. React delays a component that has suspended
 * by up to 300 ms.
 */
export function onDemand<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  fallback: ReactNode = null,
): ComponentType<Props> & { preload: () => void } {
  let loaded: ComponentType<Props> | undefined
  const loadOnce = async () => ({ default: (loaded ??= await load()) })
  const Lazy = lazy(loadOnce) as ComponentType<Props>

  function OnDemand(props: Props) {
    // Switching from the lazy component to the loaded one would remount it.
    const [Component] = useState(() => loaded ?? Lazy)
    return (
      <Suspense fallback={fallback}>
        <Component {...props} />
      </Suspense>
    )
  }
  // A failed preload is repeated, and reported, when the component is rendered.
  return Object.assign(OnDemand, { preload: () => void loadOnce().catch(() => {}) })
}
