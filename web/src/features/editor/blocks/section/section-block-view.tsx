/*
 * Draws a section as a header that cannot be typed in, followed by its content. An editable
 * section offers the conflict, delete and column controls, while a read-only one can show a
 * checkbox for selecting it. What the header says about the content is worked out on each render
 * with the helpers from `section-content`, not kept in state.
 */
import { NodeViewContent, NodeViewWrapper, type ReactNodeViewProps } from '@tiptap/react'
import { useMemo } from 'react'
import { Checkbox } from '@/core/ui'
import { cellText } from '@/features/note/blocks'
import { useEditorEditable } from '../../node-views/use-editor-value'
import { findAddColumnTable, findConflictRows, hiddenColumnsOnOffer, isSectionEmpty } from './section-content'
import {
  SectionColumnControls,
  SectionConflictMenu,
  SectionDeleteButton,
  SectionStatusBadge,
} from './section-controls'
import { useSectionSelection } from './section-selection'
import { SectionTitle } from './section-title'

/** Print reads this markup: the header, and the content right after it. */
export function SectionBlockView({ node, editor, getPos }: ReactNodeViewProps) {
  const editable = useEditorEditable(editor)
  // May be absent, in which case no checkbox is drawn. A section without a key gets none either,
  // since the selection is tracked by key.
  const selection = useSectionSelection()
  // Keeps the same object between renders, so the controls do not see a new `place` each time.
  const place = useMemo(() => ({ editor, getPos }), [editor, getPos])
  const key = cellText(node.attrs.sectionKey)
  const title = cellText(node.attrs.displayName)
  // A read-only section skips both walks through the content. `table` is then undefined and the
  // count 0, which also hides the controls that need them.
  const table = editable ? findAddColumnTable(node) : undefined
  const conflictCount = editable ? findConflictRows(node).length : 0

  // An empty section is hidden only when read-only, because while editing it must stay visible to
  // be filled in. It is hidden and not unmounted, so its content element remains in place.
  return (
    <NodeViewWrapper
      className="scribe-section group/section pt-2 pb-3"
      data-kind={cellText(node.attrs.kind)}
      data-section-key={key}
      hidden={!editable && isSectionEmpty(node)}
    >
      <header contentEditable={false} className="mb-1 flex min-h-6 items-center gap-2">
        {selection && !editable && key && (
          <Checkbox
            aria-label={`Select ${title}`}
            checked={selection.selectedKeys.has(key)}
            onCheckedChange={() => selection.toggle(key)}
            onKeyDown={(event) => event.key === 'Enter' && selection.toggle(key)}
          />
        )}
        <SectionTitle place={place} title={title} editable={editable} />
        <div data-no-print className="flex shrink-0 items-center gap-1 select-none">
          {conflictCount > 0 && <SectionConflictMenu place={place} count={conflictCount} />}
          {editable && <SectionDeleteButton place={place} />}
          {table && (
            <SectionColumnControls
              place={place}
              hiddenColumns={hiddenColumnsOnOffer(table.config, table.node)}
            />
          )}
          <SectionStatusBadge
            state={cellText(node.attrs.statusState ?? 'pending')}
            error={cellText(node.attrs.statusError)}
          />
        </div>
      </header>
      <NodeViewContent />
    </NodeViewWrapper>
  )
}
