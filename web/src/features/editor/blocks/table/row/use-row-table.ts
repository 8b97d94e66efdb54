// Rows are rendered outside their table's React tree. With a subscription in each row, every keystroke would
// cost a lookup per row, so one listener per editor watches the tables, and notifies the rows only when a
// table's attributes change.

import type { Editor } from '@tiptap/core'
import { useMemo, useSyncExternalStore } from 'react'
import { Listeners } from '@common/listeners.ts'
import { configByTableName, EMPTY_RECORD, type NodeAttrs } from '@/features/note/blocks'
import { findViewNode, type FoundNode, type NodePlace } from '../../shared/view-node'

/** The table around a row. */
export function findRowTable(place: NodePlace): FoundNode | undefined {
  const row = findViewNode(place)
  const $row = row && place.editor.state.doc.resolve(row.pos)
  return $row?.depth && configByTableName($row.parent.type.name)
    ? { pos: $row.before(), node: $row.parent }
    : undefined
}

function snapshotOf(editor: Editor): unknown[] {
  const snapshot: unknown[] = [editor.isEditable]
  editor.state.doc.descendants((node) => {
    const isTable = !!configByTableName(node.type.name)
    if (isTable) snapshot.push(node.attrs)
    return !isTable && !node.isTextblock
  })
  return snapshot
}

function watchTables(editor: Editor) {
  const changed = new Listeners()
  let snapshot = snapshotOf(editor)
  let version = 0
  const check = () => {
    const now = snapshotOf(editor)
    if (now.length === snapshot.length && now.every((fact, index) => fact === snapshot[index])) return
    snapshot = now
    version++
    changed.emit()
  }
  // The editor drops its listeners when it is destroyed
  editor.on('transaction', check).on('update', check)
  return { subscribe: (listener: () => void) => changed.add(listener), version: () => version }
}

const watchers = new WeakMap<Editor, ReturnType<typeof watchTables>>()

/** The attributes of the row's table, and whether the editor is editable. */
export function useRowTable(place: NodePlace): { tableAttrs: NodeAttrs; editable: boolean } {
  const { editor } = place
  if (!watchers.has(editor)) watchers.set(editor, watchTables(editor))
  const watcher = watchers.get(editor)!
  const readAttrs = useMemo(() => attrsReader(place, watcher.version), [place, watcher])
  return {
    tableAttrs: useSyncExternalStore(watcher.subscribe, readAttrs),
    editable: useSyncExternalStore(watcher.subscribe, () => editor.isEditable),
  }
}

function attrsReader(place: NodePlace, version: () => number) {
  let readAt = -1
  let attrs: NodeAttrs = EMPTY_RECORD
  return () => {
    if (readAt !== version()) attrs = findRowTable(place)?.node.attrs ?? attrs
    readAt = version()
    return attrs
  }
}
