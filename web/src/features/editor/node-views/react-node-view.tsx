import type { NodeViewRenderer } from '@tiptap/core'
import type { Node as EditorNode } from '@tiptap/pm/model'
import {
  NodeViewContent,
  NodeViewWrapper,
  ReactNodeViewRenderer,
  type ReactNodeViewProps,
  type ReactNodeViewRendererOptions,
} from '@tiptap/react'
import { Component, type ComponentType, type ReactNode, type SyntheticEvent } from 'react'
import { telemetry } from '@/core/telemetry'

export const CONTROLS = 'input, textarea, select, button, [role="button"]'

/** For a view's chrome, so that a press there does not move the editor's selection. */
export const stopPropagation = (event: SyntheticEvent) => event.stopPropagation()

interface NodeViewOptions extends Partial<ReactNodeViewRendererOptions> {
  /** A selector. The editor ignores the events that start inside a matching element. */
  ownsEventsIn?: string
  /**
   * The parts of the node's content that the view renders. It then re-renders only when they or the node's
   * attributes change, not on each keystroke: every React commit walks the whole focused editor to save its
   * selection.
   */
  contentDeps?: (node: EditorNode) => unknown[]
}

/** A node type's `addNodeView`. A view that throws shows a message in its place, and its node stays in the note. */
export function reactNodeView(
  View: ComponentType<ReactNodeViewProps>,
  { ownsEventsIn, contentDeps, ...options }: NodeViewOptions = {},
): () => NodeViewRenderer {
  const GuardedView = (props: ReactNodeViewProps) => (
    <NodeViewBoundary node={props.node}>
      <View {...props} />
    </NodeViewBoundary>
  )
  const stopEvent =
    ownsEventsIn === undefined
      ? undefined
      : ({ event }: { event: Event }) =>
          event.target instanceof Element && !!event.target.closest(ownsEventsIn)
  return () =>
    ReactNodeViewRenderer(GuardedView, {
      stopEvent,
      update: contentDeps && updateWhenChanged(contentDeps),
      ...options,
    })
}

const updateWhenChanged =
  (contentDeps: (node: EditorNode) => unknown[]): NodeViewOptions['update'] =>
  ({ oldNode, newNode, updateProps }) => {
    if (oldNode === newNode) return true
    const before = contentDeps(oldNode)
    if (!oldNode.sameMarkup(newNode) || contentDeps(newNode).some((value, index) => value !== before[index]))
      updateProps()
    return true
  }

interface BoundaryProps {
  node: EditorNode
  children: ReactNode
}

interface BoundaryState {
  node?: BoundaryProps['node']
  failed: boolean
}

class NodeViewBoundary extends Component<BoundaryProps, BoundaryState> {
  override state: BoundaryState = { failed: false }

  static getDerivedStateFromError() {
    return { failed: true }
  }

  /** Retry rendering when the node changes. */
  static getDerivedStateFromProps({ node }: BoundaryProps, state: BoundaryState) {
    return node === state.node ? null : { node, failed: false }
  }

  override componentDidCatch(error: unknown) {
    telemetry.error(error, {
      domain: 'crash',
      component: 'note_editor',
      extra: { node: this.props.node.type.name },
    })
  }

  override render() {
    if (!this.state.failed) return this.props.children
    return (
      <NodeViewWrapper className="col-span-full">
        <p contentEditable={false} className="rounded-md bg-warning-soft px-3 py-2 text-warning-strong">
          This part of the note could not be shown. Its content is still in the note.
        </p>
        {!this.props.node.isLeaf && <NodeViewContent />}
      </NodeViewWrapper>
    )
  }
}
