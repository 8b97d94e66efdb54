import { NodeViewContent, NodeViewWrapper, type ReactNodeViewProps } from '@tiptap/react'
import { visibleColumnsOf, type TableConfig } from '@/features/note/blocks'

export type TableViewProps = ReactNodeViewProps & { config: TableConfig }

export function ClinicalTableView({ node, config }: TableViewProps) {
  return (
    <NodeViewWrapper className={`${config.cssClass} rounded-md border`} contentEditable={false}>
      <div className="flex bg-sunken text-xs text-ink-soft">
        {visibleColumnsOf(config, node.attrs).map(({ key, column }) => (
          <div key={key} data-col-header-cell data-col-key={key} className="min-w-0 flex-1 px-2 py-1">
            {column.label}
          </div>
        ))}
      </div>
      <NodeViewContent className={config.bodyClassName} />
    </NodeViewWrapper>
  )
}
