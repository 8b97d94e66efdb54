/*
 * Draws the vitals block and its cards, and turns what the user does into document changes.
 * Readings live in the node attributes: typing writes into them, and rendering reads them back.
 * Picking a vital from a menu writes the catalogue attributes first and moves focus to the card
 * afterwards. The value gets a second pass on blur, when a typed unit is split off and an outdated
 * day is dropped, so the focus handler has to record the old value before typing starts.
 */
import type { Node } from '@tiptap/pm/model'
import { NodeViewContent, NodeViewWrapper, type ReactNodeViewProps } from '@tiptap/react'
import { ChevronDown, Plus, X } from 'lucide-react'
import { useRef, type KeyboardEvent } from 'react'
import {
  cellText,
  splitTypedUnit,
  unitOfReading,
  vitalCatalogue,
  vitalTableConfig,
  withoutMeasuredDay,
  type CatalogueVital,
} from '@/features/note/blocks'
import { vitalTelemetry } from '../../editor-events'
import { AttributeTextarea, onOneLine } from '../../node-views/attribute-field'
import { useEditorEditable } from '../../node-views/use-editor-value'
import { focusFieldOf, formBlockProps, handleTab } from '../shared/form-block'
import { MenuButton } from '../shared/menu-button'
import {
  changeNode,
  deleteViewNode,
  findViewNode,
  mergeAttrs,
  typeIntoNode,
  type NodePlace,
} from '../shared/view-node'
import '../shared/blocks.css'
import './vitals.css'

const attrsOf = ({ name, code, unit }: CatalogueVital) => ({ vital_name: name, vital_id: code, unit })

/**
 * Menus report a pick by index, so the items must keep the order and length of the list they are
 * built from.
 */
const itemsOf = (vitals: readonly CatalogueVital[]) =>
  vitals.map(({ name, code }) => ({ key: code, label: name }))

/**
 * A vital counts as taken when a row matches its name or its code. A row named "Pulse" with the id
 * lb-1201285132 therefore hides "Pulse rate", though the names differ.
 */
function availableVitals(block: Node): CatalogueVital[] {
  const taken = new Set(
    block.children.flatMap(({ attrs }) => [attrs.vital_name, attrs.vital_id].map(cellText)),
  )
  return vitalCatalogue.filter(({ name, code }) => !taken.has(name) && !taken.has(code))
}

/** Fills the first blank card, or adds one, and moves on to its value. */
function addVital(place: NodePlace, vital: CatalogueVital): void {
  vitalTelemetry('add_selected', { vital_id: vital.code })
  const block = findViewNode(place)
  // When the lookup gives nothing, or a node of another type, the pick ends here: telemetry is
  // sent, and neither the document nor the focus changes.
  if (block?.node.type.name !== 'vitalTable')
    return vitalTelemetry('add_blocked', { vital_id: vital.code, reason: 'section_not_found' })
  const rows = block.node.children
  // A row with notes but no name or value still counts as blank, and its notes survive the merge.
  // With the block at 10 and three rows, a blank second row gives 10 + 1 + 1 = 12, while appending
  // gives 10 + 1 + 3 = 14.
  const blank = rows.findIndex(({ attrs }) => !cellText(attrs.vital_name) && !cellText(attrs.value))
  // A row is a leaf, one position wide
  const pos = block.pos + 1 + (blank < 0 ? rows.length : blank)
  changeNode(place, (tr) => {
    if (blank < 0) tr.insert(pos, place.editor.schema.node('vitalRow', attrsOf(vital)))
    else mergeAttrs(tr, { pos, node: rows[blank]! }, attrsOf(vital))
  })
  // The position fits both cases: an inserted row starts at pos, and a merged row has not moved.
  focusFieldOf(place.editor, pos)
}

export function VitalTableView({ node, editor, getPos }: ReactNodeViewProps) {
  const editable = useEditorEditable(editor)
  const available = availableVitals(node)
  return (
    <NodeViewWrapper
      className="vital-table"
      {...formBlockProps(editor)}
      onKeyDownCapture={(event: KeyboardEvent) => handleTab({ editor, getPos }, event)}
    >
      <NodeViewContent className="vital-grid" />
      {editable && available.length > 0 && (
        <MenuButton
          className="block-add mt-1.5"
          items={itemsOf(available)}
          onOpen={() => vitalTelemetry('add_clicked')}
          onPick={(index) => addVital({ editor, getPos }, available[index]!)}
        >
          <Plus />
          Add vital
        </MenuButton>
      )}
    </NodeViewWrapper>
  )
}

/**
 * Looked up once at load; the assertion relies on the configuration having a column of kind
 * "value".
 */
const valueColumn = vitalTableConfig.columns.find(({ kind }) => kind === 'value')!

/** Print reads the three `div`s of the card: name and range, value and unit, notes. */
export function VitalRowView({ node, editor, getPos }: ReactNodeViewProps) {
  const editable = useEditorEditable(editor)
  const place = { editor, getPos }
  const [name, range, unit, notes] = ['vital_name', 'normal_range', 'unit', 'notes'].map((key) =>
    cellText(node.attrs[key]),
  )
  // Stores the text just as it is typed; splitting off a unit and dropping the day wait for
  // settleValue, so the text does not shift under the caret.
  const write = (key: 'value' | 'notes') => (text: string) =>
    void typeIntoNode(place, (tr, row) => mergeAttrs(tr, row, { [key]: text }))

  // Holds the raw attribute, not its text, because the check on blur is strict: an untouched
  // number 88 equals itself and the card is left alone. A ref keeps it across the renders that
  // typing causes.
  const valueOnFocus = useRef<unknown>(undefined)
  function settleValue(): void {
    const row = findViewNode(place)?.node.attrs
    // A published note must not change when the caret only passes through
    if (!row || row.value === valueOnFocus.current) return
    // Typing has already overwritten the value in the node, so the row as it was on focus is
    // rebuilt here for withoutMeasuredDay.
    const [value, before] = [cellText(row.value), { ...row, value: valueOnFocus.current }]
    // The split is spread last, so its keys win. For blood sugar, "210 mg/dl (fasting)" becomes
    // the value "210 (fasting)" with the unit "mg/dl"; for pulse, "88 g" stays whole and the unit
    // remains "/min".
    const patch = {
      ...withoutMeasuredDay(vitalTableConfig, valueColumn, before, value),
      ...splitTypedUnit(value, cellText(row.unit)),
    }
    if (Object.keys(patch).length) typeIntoNode(place, (tr, found) => mergeAttrs(tr, found, patch))
  }

  function changeVital(vital: CatalogueVital) {
    vitalTelemetry('name_selected', { vital_id: vital.code })
    changeNode(place, (tr, row) => {
      const { value, unit, vital_id } = row.node.attrs
      // Later spreads override the catalogue unit. With a value present, unitOfReading decides:
      // 38.2 in °C stays °C for body temperature but turns to Kgs for body weight. An empty value
      // simply takes the catalogue unit. The normal range is cleared when the code changes, since
      // it belonged to another vital, and is kept when the same vital is picked again.
      mergeAttrs(tr, row, {
        ...attrsOf(vital),
        ...(cellText(value).trim() && { unit: unitOfReading(vital, cellText(unit)) }),
        ...(vital_id !== vital.code && { normal_range: '' }),
      })
    })
    const pos = getPos()
    if (pos !== undefined) focusFieldOf(editor, pos)
  }

  // The prompt sits in a data attribute and not in the text, because print would take the text for
  // the vital's name.
  const nameText = (
    <span className="vital-name" title={name} data-placeholder={editable ? 'Select vital' : undefined}>
      {name}
    </span>
  )
  // In a read-only note, empty notes are hidden and not left out, so the card keeps its three
  // divs.
  return (
    <NodeViewWrapper className="vital-row" data-editable={editable || undefined} {...formBlockProps(editor)}>
      <div>
        <div className="flex min-h-5 flex-wrap items-baseline justify-between gap-x-2">
          {editable ? (
            <MenuButton
              aria-label={name || 'Select vital'}
              className="flex max-w-full items-center gap-1 rounded-xs"
              items={itemsOf(vitalCatalogue)}
              onOpen={() => vitalTelemetry('name_clicked')}
              onPick={(index) => changeVital(vitalCatalogue[index]!)}
            >
              {nameText}
              <ChevronDown className="size-3 shrink-0 text-ink-faint" />
            </MenuButton>
          ) : (
            nameText
          )}
          {range && <span className="text-xs text-ink-soft">Normal: {range}</span>}
        </div>
        <div
          role="presentation"
          className="flex flex-wrap items-baseline gap-x-1.5"
          onClick={({ currentTarget }) => currentTarget.querySelector('textarea')?.focus()}
        >
          <AttributeTextarea
            aria-label="Value"
            placeholder={editable ? 'Value' : undefined}
            className="max-w-full min-w-4 text-lg font-semibold tabular-nums placeholder:text-base placeholder:font-normal"
            disabled={!editable}
            value={onOneLine(cellText(node.attrs.value))}
            onValueChange={write('value')}
            onFocus={() => (valueOnFocus.current = node.attrs.value)}
            onBlur={settleValue}
          />
          {unit && <span className="shrink-0 text-xs text-ink-soft">{unit}</span>}
        </div>
        <div hidden={!editable && !notes}>
          <AttributeTextarea
            aria-label="Notes"
            placeholder={editable ? 'Add notes...' : undefined}
            className="w-full text-xs text-ink-soft"
            disabled={!editable}
            value={onOneLine(notes ?? '')}
            onValueChange={write('notes')}
          />
        </div>
      </div>
      {editable && (
        <button
          type="button"
          title="Remove vital"
          className="block-remove"
          onClick={() => deleteViewNode(place)}
        >
          <X />
        </button>
      )}
    </NodeViewWrapper>
  )
}
