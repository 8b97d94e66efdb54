import { NodeViewContent, NodeViewWrapper, type ReactNodeViewProps } from '@tiptap/react'
import { cellText } from '@/features/note/blocks'

export function SectionBlockView({ node }: ReactNodeViewProps) {
  return (
    <NodeViewWrapper
      className="scribe-section"
      data-kind={cellText(node.attrs.kind)}
      data-section-key={cellText(node.attrs.sectionKey)}
    >
      <header contentEditable={false}>
        <h3 data-section-title>{cellText(node.attrs.displayName)}</h3>
      </header>
      <NodeViewContent />
    </NodeViewWrapper>
  )
}
