/*
 * Draws the groups, lists and items of a line-item block, along with the controls that add or
 * remove categories, entries and sub-labels. Rendering reads the node from the props, but a change
 * is built in a callback that gets the node and position found at that moment. `startTyping` wraps
 * the changes that end with the caret in a new field. An action logs its click or choice first and
 * then a blocked event if the node could not be found.
 */
import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { NodeViewContent, NodeViewWrapper, type ReactNodeViewProps } from '@tiptap/react'
import { Plus, Trash2, X } from 'lucide-react'
import { useState, type ComponentProps } from 'react'
import { cn, ConfirmDialog } from '@/core/ui'
import { categoryOf, cellText, scopeOf } from '@/features/note/blocks'
import { buildLineItemList } from '@/features/note/sections'
import { lineItemTelemetry } from '../../editor-events'
import { useEditorEditable } from '../../node-views/use-editor-value'
import { childPositions } from '../shared/field-keymap'
import { keepFocus } from '../shared/form-block'
import { MenuButton } from '../shared/menu-button'
import { changeNode, deleteViewNode, type FoundNode, type NodePlace } from '../shared/view-node'
import { LineItemFieldPopup } from './field-popup'
import { addEntry, categoryOfList, focusSubLabelSlot, isBlankEntry } from './fields'

/**
 * Has to match the marker attribute that `control` sets. The node definitions pass this selector
 * on as `ownsEventsIn`.
 */
export const LINE_ITEM_CONTROLS = '[data-line-item-control]'

/**
 * The controls sit inside the editor's editable DOM, so they are marked as not editable to keep
 * the caret out of them.
 */
const control = { 'data-line-item-control': '', contentEditable: false }

/**
 * The caller's props are spread last and can override any default here, including `onMouseDown`.
 */
const ControlButton = (props: ComponentProps<'button'>) => (
  <button type="button" {...control} onMouseDown={keepFocus} {...props} />
)

/** For a change that puts the caret in a new field. False when the node is gone. */
function startTyping(place: NodePlace, change: (tr: Transaction, found: FoundNode) => void): boolean {
  const done = changeNode(place, (tr, found) => {
    change(tr, found)
    tr.scrollIntoView()
  })
  // Focus moves to the editor only if the change was made; otherwise it stays where it is and the
  // caller logs the failure.
  if (done) place.editor.view.focus()
  return done
}

const categoryKeysOf = (groups: Node) => groups.children.map((list) => categoryOfList(list).key)

export function LineItemGroupsView({ node, editor, getPos }: ReactNodeViewProps) {
  const editable = useEditorEditable(editor)
  const scope = cellText(node.attrs.scope)
  // An unknown scope has no categories, so nothing counts as missing and the add menu is not
  // shown.
  const order = scopeOf(scope)?.categories ?? []
  const missing = order.filter((key) => !categoryKeysOf(node).includes(key))

  function addCategory(category: string) {
    lineItemTelemetry('add_category_selected', { scope, category })
    const added = startTyping({ editor, getPos }, (tr, groups) => {
      // Finds the first list that belongs after the new one. With the order a, b, c, d and lists
      // for a and d, adding c finds d at index 1 and goes in before it. A list whose key is not in
      // the order has index -1 and so never counts as later.
      const next = categoryKeysOf(groups.node).findIndex(
        (key) => order.indexOf(key) > order.indexOf(category),
      )
      // When no list comes later, the position just before the closing token of the groups node is
      // used, which is the end of its content.
      const pos = childPositions(groups.node, groups.pos)[next] ?? groups.pos + groups.node.nodeSize - 1
      // The new list starts exactly at `pos`, so `addEntry` can use the same position without
      // mapping it. The list and its first entry share one transaction.
      addEntry(tr.insert(pos, editor.schema.nodeFromJSON(buildLineItemList(category))), pos)
    })
    if (!added) lineItemTelemetry('add_category_blocked', { scope, category, reason: 'section_not_found' })
  }

  return (
    <NodeViewWrapper className="line-item-groups" data-scope={scope}>
      <NodeViewContent />
      {editable && missing.length > 0 && (
        <div {...control} className="line-item-add-category-row">
          <div />
          <MenuButton
            className="block-add justify-self-start"
            items={missing.map((key) => ({ key, label: categoryOf(key).label }))}
            onOpen={() => lineItemTelemetry('add_category_clicked', { scope })}
            onPick={(index) => addCategory(missing[index]!)}
          >
            <Plus />
            Add category
          </MenuButton>
        </div>
      )}
    </NodeViewWrapper>
  )
}

export function LineItemListView({ node, editor, getPos }: ReactNodeViewProps) {
  const editable = useEditorEditable(editor)
  const [confirming, setConfirming] = useState(false)
  const place = { editor, getPos }
  const { key: category, label, noun, free, unlabeled } = categoryOfList(node)
  const blocked = { category, reason: 'category_not_found' }

  function onAddEntry() {
    lineItemTelemetry('add_entry_clicked', { category })
    if (!startTyping(place, (tr, { pos }) => addEntry(tr, pos)))
      lineItemTelemetry('add_entry_blocked', blocked)
  }

  // Only the dialog calls this, and only the button in the label opens the dialog. An unlabeled
  // category therefore cannot be removed from here.
  function onRemove() {
    lineItemTelemetry('remove_category_confirmed', { category })
    if (!deleteViewNode(place)) lineItemTelemetry('remove_category_blocked', blocked)
  }

  // The class names and data attributes repeat those of the list's `renderHTML`, so a change to
  // one needs the same change in the other. The add button is hidden while any entry is blank,
  // which keeps repeated clicks from piling up blank entries.
  return (
    <NodeViewWrapper
      className="line-item-category"
      data-category={category}
      data-free={free ? '' : undefined}
      data-unlabeled={unlabeled ? '' : undefined}
    >
      {!unlabeled && (
        <div contentEditable={false} className="line-item-category-label">
          {label}
          {editable && (
            <ControlButton
              title="Remove category"
              aria-label={`Remove ${label}`}
              className="line-item-category-remove block-remove"
              onClick={() => {
                // Logs only the request. `onRemove` logs the confirmation, and closing the dialog
                // without confirming logs nothing here.
                lineItemTelemetry('remove_category_clicked', { category })
                setConfirming(true)
              }}
            >
              <Trash2 />
            </ControlButton>
          )}
        </div>
      )}
      <div className="min-w-0">
        <NodeViewContent className="line-item-entries" data-empty={node.childCount ? undefined : ''} />
        {editable && !node.children.some(isBlankEntry) && (
          <ControlButton
            aria-label={`Add an entry to ${label}`}
            className="line-item-add-entry"
            onClick={onAddEntry}
          >
            Type to add {noun}
          </ControlButton>
        )}
      </div>
      {editable && <LineItemFieldPopup {...place} />}
      {confirming && (
        <ConfirmDialog
          open
          variant="destructive"
          title="Delete section?"
          description="This section will be permanently deleted from this note."
          confirmText="Delete"
          onOpenChange={setConfirming}
          onConfirm={onRemove}
        />
      )}
    </NodeViewWrapper>
  )
}

export function LineItemView({ node, editor, getPos }: ReactNodeViewProps) {
  const editable = useEditorEditable(editor)
  const blank = isBlankEntry(node)

  // The event names are built from the action, such as `delete_entry_clicked` and
  // `delete_entry_blocked`, so renaming an action renames its events. `change` must return false
  // when the entry could not be found.
  function act(action: 'add_sub_label' | 'delete_entry', change: (place: NodePlace) => boolean) {
    lineItemTelemetry(`${action}_clicked`)
    if (!change({ editor, getPos })) lineItemTelemetry(`${action}_blocked`, { reason: 'entry_not_found' })
  }

  // A blank entry gets neither control. A child count of 1 means that the entry has just its name,
  // as the schema puts the name first, so the add button is then styled for the first sub-label.
  return (
    <NodeViewWrapper
      className="line-item"
      data-blank={blank ? '' : undefined}
      data-editable={editable ? '' : undefined}
    >
      <NodeViewContent className="line-item-fields" />
      {editable && !blank && (
        <>
          <ControlButton
            aria-label="Add a sub-label"
            className={cn('line-item-add-sub block-add', node.childCount === 1 && 'line-item-add-first-sub')}
            onClick={() =>
              act('add_sub_label', (place) => startTyping(place, (tr, { pos }) => focusSubLabelSlot(tr, pos)))
            }
          >
            <Plus />
            Add
          </ControlButton>
          <ControlButton
            title="Delete entry"
            aria-label="Delete entry"
            className="line-item-remove block-remove"
            onClick={() => act('delete_entry', deleteViewNode)}
          >
            <X />
          </ControlButton>
        </>
      )}
    </NodeViewWrapper>
  )
}
