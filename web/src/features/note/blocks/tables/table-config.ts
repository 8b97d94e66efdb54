import type { ColumnSearch } from '../../catalogue'
import type { OptionGroup, OptionSource } from '../../dosing'

/** The configuration of one kind of clinical table. Shared, so never mutate it. */
export interface TableConfig {
  tableName: string
  rowName: string
  cssClass: string
  rowCssClass: string
  bodyClassName: string
  /** The built-in columns, in their natural order. */
  columns: readonly TableColumn[]
  /** Plural, for counts. */
  rowNoun?: string
  supportsAddColumn?: boolean
  supportsHideColumn?: boolean
  /** Rows keep a trend of readings, and an incoming reading that differs from theirs. */
  supportsConflict?: boolean
  supportsSuggestedValues?: boolean
  memorySuggestions?: boolean
  /** Whole rows can be suggested, as cards. */
  aiSuggestions?: AiSuggestionsSpec
  alwaysShowDelete?: boolean
}

export interface AiSuggestionsSpec {
  cardFields: { titleKey: string; summaryKeys: readonly string[] }
  rowNoun: string
}

/** "pills" is no column of its own: it holds the candidates that another column offers. */
export type ColumnKind = 'autocomplete' | 'dropdown' | 'text' | 'value' | 'phone' | 'picker' | 'pills'

export interface TableColumn {
  /** The row attribute that holds the cell's value. */
  key: string
  label: string
  kind: ColumnKind
  /** The doctor cannot hide it. */
  required?: boolean
  /** Never offered in the list of columns that can be shown. */
  alwaysHidden?: boolean
  /** Not shown, whatever a stored table says. */
  forceHidden?: boolean
  hiddenWhenEmpty?: boolean
  /** The day on which something is due, or the time until then. */
  isDue?: boolean
  /** The columns that the value was counted from or compared with. */
  dependsOn?: readonly string[]
  excludeFromSuggestedValues?: boolean
  defaultWidthPx?: number
  /** The row attribute with the server's id of what the text names. Another text has none. */
  idAttr?: string
  options?: readonly string[]
  /** Replaces `options`. */
  optionsFn?: (typed: string, optionsKey: string) => OptionGroup[]
  /** The row attributes that the options depend on. Their values, joined by `UNIT_SEPARATOR`, are the options key. */
  optionsKeyAttrs?: readonly string[]
  optionsSource?: OptionSource
  /** Applied to typed text when it is committed, not to a chosen option. */
  normalizeValue?: (text: string, optionsKey: string) => string
  /** The row attribute whose list, unless empty, replaces `options`. */
  optionsFromAttr?: string
  searchFn?: ColumnSearch
  onSelect?: OnSelectSpec
  picker?: PickerSpec
  pills?: PillsSpec
  heardInSessionAttr?: string
  showGenericName?: boolean
}

/** Where on the row a chosen search result is written. */
export interface OnSelectSpec {
  idAttr: string
  nalvoIdAttr?: string
  unitsAttr?: string
  autoFillUnitColumnKey?: string
}

export interface PickerOption {
  id: string
  label: string
  body?: string
  /** Row attributes that choosing the option fills in, where they are blank. */
  fill?: Readonly<Record<string, string>>
}

export interface PickerResult {
  heading?: string
  options: PickerOption[]
}

export interface PickerContext {
  /** The attributes of every row of the table. */
  rows: Record<string, unknown>[]
}

export interface PickerSpec {
  search: (query: string, context: PickerContext, signal: AbortSignal) => PickerResult | Promise<PickerResult>
  /** The popup's width, in pixels. */
  width: number
  idAttr?: string
  icon?: 'doctor' | 'place'
  /** Shown when nothing is typed and there are no options. */
  emptyHint?: string
  footer?: string
}

export interface PillsSpec {
  sourceAttr: string
  optionIdKey: string
  optionLabelKey: string
  optionSubtitleKey: string
  targetColumnKey: string
  selectedIdAttr: string
  /** Holds the target's original value, which is restored when the pill is deselected. */
  originalValueAttr: string
  matchTypeAttr?: string
  heading?: string
  /** Row attribute to candidate field. */
  fill?: Readonly<Record<string, string>>
}

/** A column that is not built in. Its values are in the rows' `customFields`. */
export interface CustomColumn {
  key: string
  label: string
}
