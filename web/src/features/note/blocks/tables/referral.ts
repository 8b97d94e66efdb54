/*
 * Describes the referral table and lists the keys of its displayable built-in columns. The columns
 * are declared apart from the config because both exports are built from them.
 */
import { searchReferralDoctors } from '../../catalogue'
import { searchSpecialities } from './specialities'
import type { TableColumn, TableConfig } from './table-config'

/**
 * The suggestions pills target the referred_to column and share its doctor_id attribute, so these
 * names must stay in step. Their fill entry maps the option's specialization to the row's
 * specialty. The hospital is plain text but also names an attribute for an id, place_id.
 */
const referralColumns: readonly TableColumn[] = [
  {
    key: 'referred_to',
    label: 'Doctor name',
    kind: 'autocomplete',
    required: true,
    searchFn: searchReferralDoctors,
    onSelect: { idAttr: 'doctor_id' },
    defaultWidthPx: 250,
  },
  {
    key: 'suggestions',
    label: 'Suggestions',
    kind: 'pills',
    alwaysHidden: true,
    forceHidden: true,
    pills: {
      sourceAttr: 'suggestions',
      optionIdKey: 'doctor_id',
      optionLabelKey: 'name',
      optionSubtitleKey: 'specialization',
      targetColumnKey: 'referred_to',
      selectedIdAttr: 'doctor_id',
      originalValueAttr: 'original_referred_to',
      matchTypeAttr: 'match_type',
      heading: 'Suggested doctors',
      fill: { specialty: 'specialization' },
    },
  },
  { key: 'raw_name', label: 'Raw Name', kind: 'text', alwaysHidden: true, forceHidden: true },
  {
    key: 'specialty',
    label: 'Speciality',
    kind: 'picker',
    required: true,
    picker: { search: searchSpecialities, width: 260 },
    defaultWidthPx: 170,
  },
  { key: 'phone', label: 'Phone number', kind: 'phone', required: true, defaultWidthPx: 150 },
  {
    key: 'hospital',
    label: 'Hospital',
    kind: 'text',
    required: true,
    idAttr: 'place_id',
    defaultWidthPx: 270,
  },
  { key: 'notes', label: 'Notes', kind: 'text', required: true },
]

/**
 * Gives referred_to, specialty, phone, hospital and notes. Filtering on forceHidden leaves out
 * suggestions and raw_name, matching what orderedVisibleColumns can show.
 */
export const REFERRAL_BUILTIN_KEYS = referralColumns
  .filter((column) => !column.forceHidden)
  .map((column) => column.key)

export const referralTableConfig: TableConfig = {
  tableName: 'referralTable',
  rowName: 'referralRow',
  cssClass: 'referral-table',
  rowCssClass: 'referral-row',
  bodyClassName: 'referral-table-body',
  supportsAddColumn: true,
  alwaysShowDelete: true,
  columns: referralColumns,
}
