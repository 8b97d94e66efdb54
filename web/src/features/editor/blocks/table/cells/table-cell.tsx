/*
 * Renders one table cell: a frame with its tint, focus handling and error message, around either
 * an editor or a choice between two conflicting values. `CellEditor` picks the component by the
 * column's kind and turns its events into calls on `edits`, adding the column they concern. A cell
 * without a `column` is a custom one and is written by its key. The components defined here hold
 * no state: values arrive as props and changes leave through `edits`.
 */
import { Check, X } from 'lucide-react'
import { memo, type MouseEvent } from 'react'
import { cellText, EMPTY_LIST, type PillsSpec, type TableColumn } from '@/features/note/blocks'
import { FIELDS } from '../../shared/form-block'
import type { RowEdits } from '../row/row-edits'
import { AutocompleteCell } from './autocomplete-cell'
import { DropdownCell } from './dropdown-cell'
import { PickerCell } from './picker-cell'
import { PillsCell } from './pills-cell'
import { AutoGrowTextCell, PhoneCell } from './text-cells'

/** Only primitives and objects with a stable identity, so that typing in one cell re-renders no other. */
export interface BuiltInCellProps {
  column: TableColumn
  /** Options that come from the row, such as a lab test's units. */
  rowOptions: readonly unknown[]
  /**
   * Passed to the dropdown's option, priming and normalizing functions, to tell them which options
   * apply.
   */
  optionsKey: string
  pills: PillsSpec | undefined
  pillOptions: readonly unknown[]
  selectedPillId: string
  /** The incoming value that conflicts with the cell's, with its unit and day. */
  conflictValue: string | undefined
  errorMessage: string | undefined
  heardInSessionText: string
  subtitle: string
  notCodified: boolean
}

/**
 * The built-in props are partial because a custom column's cell has none of them. A missing
 * `column` is what marks such a cell.
 */
interface TableCellProps extends Partial<BuiltInCellProps> {
  columnKey: string
  label: string
  value: string
  disabled: boolean
  /**
   * Wins over the conflict tint, so a column about to be deleted or being dragged is tinted over
   * its whole height.
   */
  tint: 'delete' | 'drag' | undefined
  /**
   * Must keep its identity between renders, or the `memo` on `TableCell` would no longer spare the
   * other cells.
   */
  edits: RowEdits
}

/** A row is as tall as its tallest cell, and the whole cell should act as its field. */
function focusField({ currentTarget, target }: MouseEvent) {
  // A press on a button or a field is left to that element. `contains` also leaves out presses
  // from content in a portal, which React bubbles to this handler although the element is
  // elsewhere in the DOM.
  const pressed = target as Element
  if (currentTarget.contains(pressed) && !pressed.closest(`button, ${FIELDS}`))
    currentTarget.querySelector<HTMLElement>(FIELDS)?.focus()
}

/**
 * `undefined` alone means that there is no conflict; an empty incoming value still counts as one.
 * During a conflict the editor is not mounted, so the cell cannot be typed in until the conflict
 * value is gone. The error message shows in both cases.
 */
export const TableCell = memo(function TableCell(props: TableCellProps) {
  const { columnKey, value, conflictValue, errorMessage, edits } = props
  return (
    <div
      role="presentation"
      data-col-cell=""
      data-col-key={columnKey}
      data-tint={props.tint ?? (conflictValue === undefined ? undefined : 'conflict')}
      className="scribe-table-cell"
      onMouseDown={focusField}
      // The browser does not scroll a partly visible field into view, even if it is under the row's actions
      onKeyUp={({ key, currentTarget }) =>
        key === 'Tab' && currentTarget.scrollIntoView({ block: 'nearest', inline: 'nearest' })
      }
    >
      {conflictValue === undefined ? (
        <CellEditor {...props} />
      ) : (
        <ConflictCell value={value} incoming={conflictValue} edits={edits} />
      )}
      {errorMessage && (
        <div role="alert" data-no-print className="scribe-cell-note text-danger">
          {errorMessage}
        </div>
      )}
    </div>
  )
})

/**
 * `more` collects the remaining built-in props, any of which may be undefined, hence the fallbacks
 * below.
 */
function CellEditor({ column, columnKey, label, value, disabled, edits, ...more }: TableCellProps) {
  const field = { label, value, disabled }
  if (!column)
    return <AutoGrowTextCell {...field} onChange={(text) => edits.onCustomFieldChange(columnKey, text)} />

  const onChange = (text: string) => edits.onChange(column, text)
  // Exists whenever there is a pills spec, even with no options to show. `bind` puts the column in
  // front of the option that a pill passes.
  const pillList = more.pills && {
    spec: more.pills,
    options: more.pillOptions ?? EMPTY_LIST,
    selectedId: more.selectedPillId ?? '',
    onSelect: edits.onPillSelect.bind(null, column),
  }
  switch (column.kind) {
    case 'autocomplete':
      return (
        <AutocompleteCell
          {...field}
          searchFn={column.searchFn}
          notCodified={more.notCodified}
          heardInSessionText={more.heardInSessionText}
          subtitle={more.subtitle}
          suggestions={pillList}
          onChange={(text) => edits.onAutocompleteChange(column, text)}
          onSelect={(result) => edits.onAutocompleteSelect(column, result)}
        />
      )
    case 'dropdown': {
      // Options from the row replace the column's list and are not merged with it. If a row brings
      // two units, just those two are offered; an empty row list falls back to the column's
      // options.
      const options = more.rowOptions?.length ? more.rowOptions.map(cellText) : (column.options ?? EMPTY_LIST)
      return (
        <DropdownCell
          {...field}
          column={column}
          options={options}
          optionsKey={more.optionsKey ?? ''}
          onChange={onChange}
        />
      )
    }
    // Without a picker spec the cell stays empty, as does a pills cell without its list.
    case 'picker':
      return (
        column.picker && (
          <PickerCell
            {...field}
            picker={column.picker}
            getContext={edits.getPickerContext}
            onChange={onChange}
            onSelect={(option) => edits.onPickerSelect(column, option)}
          />
        )
      )
    case 'pills':
      return (
        pillList && (
          <PillsCell list={pillList} disabled={disabled} onDeselect={() => edits.onPillDeselect(column)} />
        )
      )
    case 'phone':
      return <PhoneCell {...field} onChange={onChange} />
    // Differs from plain text only in the extra call when the field is left, which lets the row
    // act on the finished value.
    case 'value':
      return <AutoGrowTextCell {...field} onChange={onChange} onBlur={() => edits.onValueBlur(column)} />
    case 'text':
      return <AutoGrowTextCell {...field} onChange={onChange} />
  }
}

/**
 * Shows both values as plain text. The incoming side is marked as not for print, so the current
 * value is the one that prints until the conflict is settled. The buttons call the row's handlers
 * without naming a column.
 */
function ConflictCell({ value, incoming, edits }: { value: string; incoming: string; edits: RowEdits }) {
  const caption = 'text-[11px] leading-4 text-warning-strong'
  return (
    <div className="flex flex-wrap gap-x-3 gap-y-1 px-2 py-1">
      <div>
        <div className={caption}>Current</div>
        <div data-print-value={value} className="leading-6">
          {value}
        </div>
      </div>
      <div data-no-print>
        <div className={caption}>Replace with</div>
        <div className="flex flex-wrap items-center gap-0.5">
          <button
            type="button"
            title="Replace with new value"
            className="flex min-h-6 max-w-max flex-1 items-center gap-1 rounded-sm text-left border border-warning-line bg-surface px-1.5 font-medium outline-offset-0 hover:border-warning"
            onClick={edits.onOverride}
          >
            <Check className="size-3 shrink-0 text-success" />
            {incoming}
          </button>
          <button
            type="button"
            title="Keep current value"
            className="block-remove"
            onClick={edits.onCancelConflict}
          >
            <X />
          </button>
        </div>
      </div>
    </div>
  )
}
