/** Counts component renders in a production build, through the hook that React offers its developer tools. */

interface Fiber {
  type: unknown
  flags: number
  memoizedProps: Record<string, unknown> | null
  child: Fiber | null
  sibling: Fiber | null
  alternate: Fiber | null
}

const PERFORMED_WORK = 1

/** Call before react-dom is loaded. The returned function gives the props of each component that `work` rendered. */
export function watchRenders() {
  let rendered: Record<string, unknown>[] | null = null
  const visit = (fiber: Fiber) => {
    const didRender = !fiber.alternate || (fiber.flags & PERFORMED_WORK) !== 0
    if (typeof fiber.type === 'function' && didRender) rendered?.push(fiber.memoizedProps ?? {})
    if (fiber.child === fiber.alternate?.child) return
    for (let child = fiber.child; child; child = child.sibling) visit(child)
  }
  Object.assign(window, {
    __REACT_DEVTOOLS_GLOBAL_HOOK__: {
      supportsFiber: true,
      inject: () => 1,
      onCommitFiberRoot: (_id: number, root: { current: Fiber }) => rendered && visit(root.current),
    },
  })
  return async (work: () => unknown) => {
    const result = (rendered = [])
    await work()
    rendered = null
    return result as Record<string, unknown>[]
  }
}

export type RendersDuring = ReturnType<typeof watchRenders>
