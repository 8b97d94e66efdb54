import { useEffect, useState, type ComponentType, type ReactNode } from 'react'

/**
 * A component whose code is loaded when it is first rendered or preloaded:
 *
 *     const Dialog = onDemand(async () => (await import('./dialog')).Dialog)
 *
 * It doesn't use `lazy()`, because React delays a component that has suspended by up to 300 ms. A failed load is
 * thrown to the nearest error boundary.
 */
export function onDemand<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  fallback: ReactNode = null,
): ComponentType<Props> & { preload: () => void } {
  let loaded: ComponentType<Props> | undefined
  const loadOnce = async () => (loaded ??= await load())

  function OnDemand(props: Props) {
    const [{ Component, failure }, setState] = useState<{ Component?: typeof loaded; failure?: Error }>({
      Component: loaded,
    })
    useEffect(() => {
      if (!Component)
        loadOnce().then(
          (Component) => setState({ Component }),
          (failure: Error) => setState({ failure }),
        )
    }, [Component])
    if (failure) throw failure
    return Component ? <Component {...props} /> : fallback
  }
  // A failed preload is retried, and reported, when the component is rendered.
  return Object.assign(OnDemand, { preload: () => void loadOnce().catch(() => {}) })
}
