// The clinical tables' access to the pending suggestions. The handlers act on what is pending at click time.

import type { Editor } from '@tiptap/core'
import { useMemo, useSyncExternalStore } from 'react'
import { Listeners } from '@common/listeners.ts'
import { useLatest } from '@/core/ui'
import { clickAccept, clickAcceptCells, clickDismiss, clickDismissCells } from './clicks'
import { getPendingSuggestions, isTableKind } from './plugin'
import type { AskAiSuggestion, TableSuggestionKind } from './types'

/** The position of the view's node; undefined while it is detached. */
type GetPos = () => number | undefined

/**
 * getPos is called at each read and its result is not kept, since typing above the node shifts its
 * position.
 */
interface NodePlace {
  editor: Editor
  getPos: GetPos
}

export interface CellSuggestionHandlers {
  onAccept: (key: string) => void
  onDismiss: (key: string) => void
  onAcceptAll: () => void
  onDismissAll: () => void
  onAcceptKeys: (keys: string[]) => void
  onDismissKeys: (keys: string[]) => void
}

/**
 * A note can have hundreds of rows, so one listener per editor watches for them all. It notifies the views
 * when a table's suggestion is added, is removed or loses a column, but not when typing merely shifts its
 * position.
 */
function watchTableSuggestions(editor: Editor) {
  const changed = new Listeners()
  // Joins the id and the number of changed columns of each table suggestion, such as
  // "c1:3,r1:undefined" for three cells and a new row. Accepting one cell makes it
  // "c1:2,r1:undefined", which counts as a change. Positions are left out on purpose.
  const signatureNow = () =>
    getPendingSuggestions(editor.state)
      .flatMap(({ id, kind, cells }) => (isTableKind(kind) ? `${id}:${cells?.changes.length}` : []))
      .join()
  let signature = signatureNow()
  // The editor drops its listeners when it is destroyed
  editor.on('transaction', () => {
    const before = signature
    signature = signatureNow()
    if (signature !== before) changed.emit()
  })
  // This has the shape that useSyncExternalStore expects of a subscribe function. React calls what
  // `add` returns to unsubscribe.
  return (listener: () => void) => changed.add(listener)
}

/**
 * Keeps one subscribe function per editor. It must stay the same between renders, because React
 * subscribes again whenever it gets a different one. The weak keys let a discarded editor be
 * collected.
 */
const subscribers = new WeakMap<Editor, ReturnType<typeof watchTableSuggestions>>()

/**
 * React compares the results of `read` with Object.is, so it must return a primitive or a stored
 * object. A list built on each call would look like a change each time and render without end.
 */
function usePending<Value>(editor: Editor, read: () => Value): Value {
  if (!subscribers.has(editor)) subscribers.set(editor, watchTableSuggestions(editor))
  return useSyncExternalStore(subscribers.get(editor)!, read)
}

/** The suggestions of a kind whose guard starts at this table or row, or inside it. */
function pendingIn(editor: Editor, getPos: GetPos, kind: TableSuggestionKind): AskAiSuggestion[] {
  const { doc } = editor.state
  const ofKind = getPendingSuggestions(editor.state).filter((item) => item.kind === kind)
  // Finding a view's position is slow
  const pos = ofKind.length && !editor.isDestroyed ? getPos() : undefined
  // nodeAt throws for a position past the end of the document, so an outdated position counts as
  // having no suggestions.
  if (pos === undefined || pos > doc.content.size) return []
  // The end is exclusive: a node of size 8 at position 10 takes guards that start at 10 to 17, and
  // 18 belongs to what follows. Without a node the range is empty and nothing matches.
  const end = pos + (doc.nodeAt(pos)?.nodeSize ?? 0)
  return ofKind.filter(({ guard }) => guard.from >= pos && guard.from < end)
}

export function useRowAdditionSuggestions({ editor, getPos }: NodePlace) {
  const { additions, handlers } = useMemo(() => {
    const additions = () => pendingIn(editor, getPos, 'row')
    // A slice gives an empty list when the index no longer exists, where a plain lookup would put
    // undefined in it.
    const one = (index: number) => additions().slice(index, index + 1)
    const accept = (rows: AskAiSuggestion[]) => clickAccept(editor, rows, {}, { rows: rows.length })
    const handlers = {
      onAdd: (index: number) => accept(one(index)),
      onDismiss: (index: number) => clickDismiss(editor, one(index)),
      onAcceptAll: () => accept(additions()),
      onDismissAll: () => clickDismiss(editor, additions()),
    }
    return { additions, handlers }
  }, [editor, getPos])
  // The joined ids serve only to trigger a render when the set of rows changes. The views are then
  // built afresh below, which a snapshot could not be.
  usePending(editor, () =>
    additions()
      .map(({ id }) => id)
      .join(),
  )
  const views = additions().map(({ id, row }) => ({ id, title: '', summary: [], values: {}, ...row }))
  return { views, handlers }
}

export function useRowRemovalSuggestions({ editor, getPos }: NodePlace) {
  const count = usePending(editor, () => pendingIn(editor, getPos, 'rowRemoval').length)
  const handlers = useMemo(() => {
    // Takes the click function as a parameter, so that accepting and dismissing look up the
    // removals in the same way, at the moment of the click.
    const onAll = (click: typeof clickDismiss) => () => {
      const removals = pendingIn(editor, getPos, 'rowRemoval')
      click(editor, removals, { rows: removals.length })
    }
    return { onAcceptAll: onAll(clickAccept), onDismissAll: onAll(clickDismiss) }
  }, [editor, getPos])
  return { count, handlers }
}

export function useRowRemovalSuggestion(editor: Editor, getPos: GetPos) {
  const pending = usePending(editor, () => pendingIn(editor, getPos, 'rowRemoval').length > 0)
  const handlers = useMemo(
    () => ({
      onAccept: () => clickAccept(editor, pendingIn(editor, getPos, 'rowRemoval')),
      onDismiss: () => clickDismiss(editor, pendingIn(editor, getPos, 'rowRemoval')),
    }),
    [editor, getPos],
  )
  return { pending, handlers }
}

interface SuggestedRow extends NodePlace {
  generationPending: Record<string, string>
  generationHandlers: CellSuggestionHandlers
}

/** The values that note generation suggested for a row, overlaid with those of Ask AI. */
export function useCellSuggestions(row: SuggestedRow) {
  const { editor, getPos, generationPending } = row
  const changes = usePending(editor, () => pendingIn(editor, getPos, 'cells')[0]?.cells?.changes)
  const latest = useLatest(row)
  // The handlers read the row through `latest.current` when they are called, so they see new props
  // without being built again.
  const handlers = useMemo(() => cellHandlers(() => latest.current), [latest])
  const values = changes && Object.fromEntries(changes.map(({ key, value }) => [key, value]))
  return { pending: values ? { ...generationPending, ...values } : generationPending, handlers }
}

function cellHandlers(row: () => SuggestedRow): CellSuggestionHandlers {
  const generation = () => row().generationHandlers
  const suggestion = () => pendingIn(row().editor, row().getPos, 'cells')[0]
  const ownKeys = () => suggestion()?.cells?.changes.map(({ key }) => key) ?? []
  // Looks the suggestion up again, as it may have gone since the render or through the call just
  // before. Without one, nothing happens.
  const settle = (click: typeof clickAcceptCells, keys: string[]) => {
    const own = suggestion()
    if (own) click(row().editor, own, keys)
  }
  return {
    onAccept: (key) =>
      ownKeys().includes(key) ? settle(clickAcceptCells, [key]) : generation().onAccept(key),
    onDismiss: (key) =>
      ownKeys().includes(key) ? settle(clickDismissCells, [key]) : generation().onDismiss(key),
    onAcceptAll() {
      const own = ownKeys()
      // A key that both sources suggest shows the value of Ask AI, so only that one is accepted.
      // With generation values for a and b and an Ask AI value for b, generation gets a, and b is
      // settled below.
      const others = Object.keys(row().generationPending).filter((key) => !own.includes(key))
      if (others.length) generation().onAcceptKeys(others)
      settle(clickAcceptCells, own)
    },
    onDismissAll() {
      // Here generation drops its values for shared keys too. Otherwise they would appear once the
      // Ask AI values above them are gone.
      generation().onDismissAll()
      settle(clickDismissCells, ownKeys())
    },
    onAcceptKeys: (keys) => keys.forEach((key) => generation().onAccept(key)),
    onDismissKeys: (keys) => keys.forEach((key) => generation().onDismiss(key)),
  }
}
