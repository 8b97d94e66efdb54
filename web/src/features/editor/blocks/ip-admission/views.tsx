/*
 * Draws the admission block with cards for its suggested procedures, and the procedure line with
 * the option list for its slots. The cards are derived from the node's attributes at each render,
 * and their buttons change the document through `changeNode`. The list instead reads the state of
 * the suggestion plugin and hands the choice to `acceptProcedureOption`, the same function that
 * the keyboard uses.
 */
import { NodeViewContent, NodeViewWrapper, type ReactNodeViewProps } from '@tiptap/react'
import { RECOMMENDED_PROCEDURES_LABEL } from '@/features/note/sections'
import { usageLogger } from '../../editor-events'
import { useEditorEditable } from '../../node-views/use-editor-value'
import { NO_RESULTS_TEXT } from '../../popups'
import { AiSuggestionCards } from '../shared/ai-suggestion-cards'
import { FieldOptionList, typedItem, useFieldState } from '../shared/field-option-list'
import { keepFocus } from '../shared/form-block'
import { changeNode } from '../shared/view-node'
import {
  addSuggestedProcedures,
  dismissSuggestedProcedures,
  suggestedProceduresOf,
} from './suggested-procedures'
import { acceptProcedureOption, ipProcedureKey } from './suggestions'

const logEvent = usageLogger('ip_suggested_procedure')
const cardFields = { titleKey: 'procedure', summaryKeys: ['source'] }

export function IpAdmissionView({ node, editor, getPos }: ReactNodeViewProps) {
  const editable = useEditorEditable(editor)
  const suggested = suggestedProceduresOf(node.attrs)

  /** Without an index, all of them. */
  function settle(action: 'add' | 'dismiss', index?: number) {
    const scope = index === undefined ? 'all' : 'one'
    // "All" becomes an explicit list, `[0, 1, 2]` for three suggestions, so adding and dismissing
    // take the same arguments for one card as for all.
    const indices = index === undefined ? [...suggested.keys()] : [index]
    const apply = action === 'add' ? addSuggestedProcedures : dismissSuggestedProcedures
    // The request is logged before the change is tried, so it counts even if the change fails. In
    // that case a second event with the same scope follows.
    logEvent(`${action}_requested`, { scope })
    if (!changeNode({ editor, getPos }, (tr, { pos }) => apply(tr, pos, indices)))
      logEvent(`${action}_blocked`, { scope, reason: 'section_not_found' })
  }

  return (
    <NodeViewWrapper>
      <NodeViewContent className="ip-admission" />
      {editable && suggested.length > 0 && (
        <div
          role="presentation"
          contentEditable={false}
          className="ip-suggested-procedures"
          onMouseDown={keepFocus}
        >
          <AiSuggestionCards
            rowNoun="procedures"
            suggestions={suggested.map(({ procedure }) => ({ procedure, source: 'From Procedures' }))}
            fields={cardFields}
            handlers={{
              // The index counts cards, which are mapped one to one from `suggested`. Filtering or
              // sorting them on the way would settle the wrong procedure.
              onAdd: (index) => settle('add', index),
              onDismiss: (index) => settle('dismiss', index),
              onAddAll: () => settle('add'),
              onDismissAll: () => settle('dismiss'),
            }}
          />
        </div>
      )}
    </NodeViewWrapper>
  )
}

export function IpProcedureLineView({ editor, getPos }: ReactNodeViewProps) {
  // No list is drawn without options. The heading belongs to a blank query alone, and the empty
  // text waits until `results` is set. Items keep the order and number of the options, because
  // `onSelect` uses the item's index to look up the option. Keys include the index, as two options
  // may share a label. Selecting passes `false`, which puts the caret in the trailing slot instead
  // of the next stop.
  const state = useFieldState({ editor, getPos }, ipProcedureKey)
  return (
    <NodeViewWrapper className="ip-procedure-row">
      <div contentEditable={false} className="ip-admission-label">
        {RECOMMENDED_PROCEDURES_LABEL}
      </div>
      <NodeViewContent className="ip-procedure-line" />
      {!!state?.options.length && (
        <FieldOptionList
          editor={editor}
          pluginKey={ipProcedureKey}
          state={state}
          width={440}
          heading={state.query.trim() ? undefined : 'Common procedures'}
          emptyText={state.results && NO_RESULTS_TEXT}
          items={state.options.map((option, index) =>
            'text' in option
              ? typedItem(option.text)
              : {
                  key: `${option.label}:${index}`,
                  label: option.label,
                  disabled: option.disabled,
                  body: option.disabled ? 'Already added' : undefined,
                },
          )}
          onSelect={(index) => acceptProcedureOption(editor, state.options[index]!, false)}
        />
      )}
    </NodeViewWrapper>
  )
}
