// The state that the option lists of line items, follow-up dates and procedures have in common.

import type { Node, ResolvedPos } from '@tiptap/pm/model'
import {
  TextSelection,
  type EditorState,
  type PluginKey,
  type PluginView,
  type Transaction,
} from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { pointerRest } from '@/core/input'
import type { SearchResult, TermSearch } from '@/features/note/catalogue'
import { arrowStep, wrapAround } from './list-keys'

const SEARCH_DELAY_MS = 200

export interface FieldState<Option> {
  /** The field that the caret is in. */
  fieldPos: number | undefined
  /** Its text. */
  query: string
  /** The text has changed since the caret entered the field. */
  typed: boolean
  hidden: boolean
  /** A click asked for a search of the text as it stands. */
  forced: boolean
  /** Escape was the last action in the field. */
  cancelled: boolean
  /** The highlight was moved for this text. */
  moved: boolean
  /** The catalogue search results for exactly this text. */
  results: SearchResult[] | undefined
  options: readonly Option[]
  index: number
}

export const outsideFields: FieldState<never> = {
  fieldPos: undefined,
  query: '',
  typed: false,
  hidden: false,
  forced: false,
  cancelled: false,
  moved: false,
  results: undefined,
  options: [],
  index: 0,
}

type FieldRequest =
  | { type: 'hide' | 'show' | 'force' | 'accept' | 'cancel' }
  | { type: 'results'; query: string; items: SearchResult[] }
  | { type: 'index'; index: number }

export const withRequest = (tr: Transaction, key: PluginKey, request: FieldRequest) =>
  tr.setMeta(key, request)

export function sendRequest(view: EditorView, key: PluginKey, request: FieldRequest): void {
  view.dispatch(withRequest(view.state.tr, key, request).setMeta('addToHistory', false))
}

type Flags = Omit<FieldState<never>, 'options' | 'index'>

const flagChanges: Partial<Record<FieldRequest['type'], Partial<Flags>>> = {
  hide: { hidden: true },
  show: { hidden: false },
  force: { forced: true, hidden: false },
  accept: { typed: false, forced: false, hidden: true, cancelled: false },
  cancel: { typed: false, forced: false, hidden: true, cancelled: true },
  index: { moved: true },
}

export const isSameField = (previous: FieldState<unknown>, tr: Transaction, fieldPos: number) =>
  previous.fieldPos !== undefined && tr.mapping.map(previous.fieldPos) === fieldPos

/** The state after a transaction that leaves the caret or a selection in a field. */
export function nextFieldState<Option extends object>(
  previous: FieldState<Option>,
  tr: Transaction,
  key: PluginKey,
  { fieldPos, fieldNode }: { fieldPos: number; fieldNode: Node },
  optionsOf: (flags: Flags) => Option[],
  /** The option to highlight at first, for Enter to accept. Without one it is the last, which is the typed text. */
  preselect: (options: Option[]) => number = () => 0,
): FieldState<Option> {
  const request = tr.getMeta(key) as FieldRequest | undefined
  const query = fieldNode.textContent
  if (!tr.selection.empty) return { ...outsideFields, fieldPos, query }
  const same = isSameField(previous, tr, fieldPos)
  const unchanged = same && query === previous.query
  const carried = unchanged ? previous : { ...outsideFields, typed: same, forced: same && previous.forced }
  const answered = request?.type === 'results' && request.query === query
  const flags: Flags = {
    ...carried,
    fieldPos,
    query,
    ...(request && flagChanges[request.type]),
    ...(answered && { results: request.items }),
  }
  const options = flags.hidden ? [] : optionsOf(flags)
  const isListed = unchanged && !answered && previous.options.length > 0
  // Names that appear between an arrow key and Enter must not take the place of the typed text
  const typedText = answered && flags.moved ? options.findIndex((option) => 'text' in option) : -1
  const first = typedText < 0 ? preselect(options) : typedText
  const wanted = request?.type === 'index' ? request.index : isListed ? previous.index : first
  return { ...flags, options, index: options[wanted] ? wanted : Math.max(0, options.length - 1) }
}

/** A plugin view that searches the catalogue for the field's text, once typing has paused. */
export function catalogueSearchView<State extends FieldState<unknown>>(
  view: EditorView,
  key: PluginKey<State>,
  searchAt: (state: EditorState) => TermSearch | undefined,
): Required<PluginView> {
  let pending: { id: string; cancel: () => void } | undefined

  function start(search: TermSearch, query: string) {
    const request = new AbortController()
    const run = async () => {
      const items = await search(query.trim(), request.signal).catch(() => [])
      // They take the place of "Add ... as typed"
      await pointerRest()
      if (request.signal.aborted) return
      pending = undefined
      sendRequest(view, key, { type: 'results', query, items })
    }
    const timer = setTimeout(() => void run(), SEARCH_DELAY_MS)
    return () => {
      clearTimeout(timer)
      request.abort()
    }
  }

  return {
    update() {
      const { fieldPos, query, hidden, typed, forced, results } = key.getState(view.state) ?? outsideFields
      const search =
        !hidden && (typed || forced) && !results && query.trim() ? searchAt(view.state) : undefined
      const id = search && `${fieldPos}:${query}`
      if (id === pending?.id) return
      pending?.cancel()
      pending = search && id ? { id, cancel: start(search, query) } : undefined
    },
    destroy: () => pending?.cancel(),
  }
}

/** A click handler that lists the catalogue's matches for an uncoded name. */
export const searchOnClick =
  (key: PluginKey, isUncodedName: ($pos: ResolvedPos) => boolean) =>
  (view: EditorView, pos: number, event: MouseEvent) => {
    const { doc, tr } = view.state
    if (!view.editable || event.shiftKey || event.button !== 0 || !isUncodedName(doc.resolve(pos)))
      return false
    // A tap that is handled here does not focus the note by itself, and the keys would still reach a table's cell
    if (!view.hasFocus()) view.focus()
    view.dispatch(withRequest(tr.setSelection(TextSelection.create(doc, pos)), key, { type: 'force' }))
    return true
  }

/** Hides the list when the editor loses the focus, and brings it back with the focus. */
export function focusHandlers<State extends FieldState<unknown>>(key: PluginKey<State>) {
  const send = (type: 'hide' | 'show') => (view: EditorView) => {
    if (key.getState(view.state)?.fieldPos !== undefined) sendRequest(view, key, { type })
  }
  return { blur: send('hide'), focus: send('show') }
}

export const isPlainKey = (event: KeyboardEvent) =>
  !(event.shiftKey || event.ctrlKey || event.metaKey || event.altKey || event.isComposing)

/** The arrow keys choose an option, Enter and Tab accept it, and Escape hides the list. */
export function handleListKey<Option>(
  view: EditorView,
  event: KeyboardEvent,
  key: PluginKey<FieldState<Option>>,
  accept: (option: Option, advance: boolean) => void,
  isEnabled: (option: Option) => boolean = () => true,
): boolean {
  const { options, index, query } = key.getState(view.state)!
  if (!options.length || !isPlainKey(event)) return false
  const isTab = event.key === 'Tab'
  // Tab leaves a blank field blank, unless the arrow keys have chosen one of the options that are offered there
  if (isTab && !query.trim() && index === options.findIndex(isEnabled)) return false
  const step = arrowStep(event.key)
  if (step) {
    const ahead = options.map((_, distance) => wrapAround(index + step * (distance + 1), options.length))
    const next = ahead.find((at) => isEnabled(options[at]!)) ?? index
    sendRequest(view, key, { type: 'index', index: next })
  } else if (event.key === 'Escape') sendRequest(view, key, { type: 'hide' })
  else if (event.key !== 'Enter' && !isTab) return false
  else if (isEnabled(options[index]!)) accept(options[index]!, isTab)
  return true
}
