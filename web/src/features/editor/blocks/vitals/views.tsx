import { NodeViewContent, NodeViewWrapper, type ReactNodeViewProps } from '@tiptap/react'
import { cellText } from '@/features/note/blocks'
import { AttributeInput } from '../../node-views/attribute-field'
import { useEditorEditable } from '../../node-views/use-editor-value'

export function VitalTableView() {
  return (
    <NodeViewWrapper className="vital-table" contentEditable={false}>
      <NodeViewContent />
    </NodeViewWrapper>
  )
}

export function VitalRowView({ node, editor, updateAttributes }: ReactNodeViewProps) {
  const editable = useEditorEditable(editor)
  const field = (name: string, label: string) => (
    <AttributeInput
      aria-label={label}
      className="w-24"
      disabled={!editable}
      value={cellText(node.attrs[name])}
      onValueChange={(text) => updateAttributes({ [name]: text })}
    />
  )
  return (
    <NodeViewWrapper className="vital-row">
      <div className="grid grid-cols-3 gap-2">
        <div>
          <span>{cellText(node.attrs.vital_name)}</span> <span>{cellText(node.attrs.normal_range)}</span>
        </div>
        <div>
          {field('value', 'Value')} <span>{cellText(node.attrs.unit)}</span>
        </div>
        <div>{field('notes', 'Notes')}</div>
      </div>
    </NodeViewWrapper>
  )
}
