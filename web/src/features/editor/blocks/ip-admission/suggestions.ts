/*
 * Offers procedures for the slot that holds the selection and writes the chosen one into the
 * document. On every transaction the plugin state looks for that slot and, if there is one, has
 * its options worked out again by `optionsFor` from the query and the search results. The keyboard
 * handler and other callers both end in `acceptProcedureOption`, which finds the slot anew in the
 * current editor state, so the caret must still be in it when an option is accepted.
 */
import { Extension, type Editor } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { cellText, listOrEmpty, recordOrEmpty } from '@/features/note/blocks'
import { searchProceduresForDoctor, type SearchResult } from '@/features/note/catalogue'
import { moveCaretToNodeEnd } from '../../editing/transactions'
import { contextAtCaret, contextOfSelection } from '../shared/field-keymap'
import {
  catalogueSearchView,
  focusHandlers,
  handleListKey,
  nextFieldState,
  outsideFields,
  searchOnClick,
  withRequest,
  type FieldState,
} from '../shared/field-suggestions'
import { nameCompletionIndex } from '../shared/list-keys'
import {
  comparableName,
  ensureTrailingSlot,
  ipSlotAt,
  isCodedSlot,
  isEmptySlot,
  nextIpStop,
  setProcedure,
  uncodeProcedure,
  type IpFieldContext,
} from './fields'

/**
 * The two shapes are told apart by `'text' in option`, so a labelled option must never gain a
 * `text` field. The text shape stands for what was typed and has no ids.
 */
export type IpProcedureOption =
  | { label: string; procedureId: string; serviceId: string; disabled: boolean }
  | { text: string }

type IpProcedureSuggestionState = FieldState<IpProcedureOption>

export const ipProcedureKey = new PluginKey<IpProcedureSuggestionState>('ipProcedureSuggestions')

const isEnabled = (option: IpProcedureOption) => 'text' in option || !option.disabled

function optionsFor(
  { lineNode, fieldNode }: IpFieldContext,
  query: string,
  results: SearchResult[] = [],
): IpProcedureOption[] {
  // The edited slot is left out by node identity. Otherwise a fully typed name would match its own
  // slot and disable the very option it completes.
  const onLine = lineNode.children
    .filter((slot) => slot !== fieldNode)
    .map((slot) => comparableName(slot.textContent))
  const option = (label: string, procedureId: string, serviceId: string) => ({
    label,
    procedureId,
    serviceId,
    disabled: onLine.includes(comparableName(label)),
  })
  // Results keep their order and the typed text goes last, so two results for " knee " give three
  // options, ending in `knee`. Without results that one is still offered.
  if (query.trim()) return [...results.map(({ id, name }) => option(name, id, '')), { text: query.trim() }]

  // The common alternatives that note generation sent along with the line's procedures
  const common = lineNode.children
    .flatMap(({ attrs }) => listOrEmpty(recordOrEmpty(attrs.meta).suggestions))
    .map(recordOrEmpty)
    .map(({ name, service_id }) => option(cellText(name).trim(), '', cellText(service_id)))
  // Options with an empty comparable name are dropped, and of equal names the first stays: `['a',
  // '', 'a']` keeps index 0 alone.
  const names = common.map(({ label }) => comparableName(label))
  return common.filter((_, index) => names[index] && names.indexOf(names[index]) === index)
}

export function acceptProcedureOption(editor: Editor, option: IpProcedureOption, advance: boolean): boolean {
  const context = contextAtCaret(editor.state, ipSlotAt)
  if (!context) return false
  // Closing the history group makes the acceptance an undo step apart from the typing before it.
  // The request travels in the same transaction as the change, so the plugin state sees both
  // together.
  const tr = withRequest(closeHistory(editor.state.tr), ipProcedureKey, { type: 'accept' })
  if ('text' in option) uncodeProcedure(tr, context.fieldPos)
  else {
    const { label, procedureId, serviceId } = option
    // A search result comes with a `procedureId` and an empty `serviceId`, so its meta is empty. A
    // common procedure is the reverse, and its service id is kept in meta.
    setProcedure(tr, context.fieldPos, label, {
      procedureId,
      meta: serviceId ? { service_id: serviceId } : {},
    })
  }
  // The result is also the caret's fallback: it goes there when `advance` is false or when
  // `nextIpStop` finds no further stop.
  const trailing = ensureTrailingSlot(tr, context.linePos)
  if (!advance || !nextIpStop(tr, context)) moveCaretToNodeEnd(tr, trailing)
  editor.view.dispatch(tr.scrollIntoView())
  return true
}

const handleClick = searchOnClick(ipProcedureKey, ($pos) => {
  // A click asks for a search just in a slot that has text but no code.
  const slot = ipSlotAt($pos)?.fieldNode
  return !!slot && !isEmptySlot(slot) && !isCodedSlot(slot)
})

const procedureSearchView = (view: EditorView) =>
  catalogueSearchView(view, ipProcedureKey, () => searchProceduresForDoctor)

/**
 * Tiptap's default priority is 100 and higher ones run first, so an open list gets Enter and Tab
 * before ordinary shortcuts do.
 */
export const ipProcedureSuggestions = Extension.create({
  name: 'ipProcedureSuggestions',
  priority: 1200,
  addProseMirrorPlugins() {
    const accept = (option: IpProcedureOption, advance: boolean) =>
      acceptProcedureOption(this.editor, option, advance)
    return [
      new Plugin<IpProcedureSuggestionState>({
        key: ipProcedureKey,
        state: {
          init: () => outsideFields,
          // Merely entering a filled slot yields no options, while a blank one yields the common
          // procedures. In the completion names, typed and disabled options become `undefined`
          // rather than being filtered out, so that indexes still match the option list.
          apply(tr, previous) {
            const context = contextOfSelection(tr, ipSlotAt)
            if (!context) return outsideFields
            return nextFieldState(
              previous,
              tr,
              ipProcedureKey,
              context,
              ({ typed, forced, query, results }) =>
                typed || forced || !query.trim() ? optionsFor(context, query, results) : [],
              (options) =>
                nameCompletionIndex(
                  context.fieldNode.textContent,
                  options.map((option) => ('text' in option || option.disabled ? undefined : option.label)),
                ),
            )
          },
        },
        props: {
          handleKeyDown: (view, event) => handleListKey(view, event, ipProcedureKey, accept, isEnabled),
          handleClick,
          handleDOMEvents: focusHandlers(ipProcedureKey),
        },
        view: procedureSearchView,
      }),
    ]
  },
})
