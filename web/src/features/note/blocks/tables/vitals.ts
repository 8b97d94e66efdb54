import type { TableConfig } from './table-config'

/** Not in the registry: the vital nodes have their own node types and views. */
export const vitalTableConfig: TableConfig = {
  tableName: 'vitalTable',
  rowName: 'vitalRow',
  cssClass: '',
  rowCssClass: '',
  bodyClassName: '',
  rowNoun: 'vitals',
  columns: [
    { key: 'vital_name', label: 'Vital Sign', kind: 'text' },
    { key: 'value', label: 'Value', kind: 'value' },
    { key: 'unit', label: 'Unit', kind: 'text' },
    { key: 'normal_range', label: 'Normal Range', kind: 'text' },
    { key: 'notes', label: 'Notes', kind: 'text' },
  ],
}

/** At the end of a copied vital's notes: the day on which it was measured. */
export const MEASURED_ON = /(^|; )\d\d \p{L}+ \d{2,4}$/u

export interface CatalogueVital {
  name: string
  code: string
  unit: string
  /** Besides `unit`. */
  otherUnits?: readonly string[]
}

export const vitalCatalogue: readonly CatalogueVital[] = [
  { name: 'Systolic blood pressure', code: 'lb-9242267093', unit: 'mmHg' },
  { name: 'Diastolic blood pressure', code: 'lb-8296133834', unit: 'mmHg' },
  { name: 'Body temperature', code: 'lb-199711567', unit: 'F', otherUnits: ['C', 'celsius', 'fahrenheit'] },
  { name: 'Peripheral oxygen saturation', code: 'lb-1771358750', unit: '%' },
  { name: 'Pulse rate', code: 'lb-1201285132', unit: '/min', otherUnits: ['bpm', 'beats/min'] },
  { name: 'Respiratory rate', code: 'lb-8415690160', unit: '/min', otherUnits: ['breaths/min'] },
  {
    name: 'Body height',
    code: 'lb-7561569471',
    unit: 'Cms',
    otherUnits: ['m', 'in', 'inch', 'inches', 'ft', 'feet'],
  },
  {
    name: 'Body weight',
    code: 'lb-7991006736',
    unit: 'Kgs',
    otherUnits: ['g', 'gm', 'gram', 'lb', 'pounds', 'kilograms'],
  },
  { name: 'Body mass index', code: 'lb-5305097546', unit: 'kg/m2' },
  {
    name: 'Fasting blood sugar, plasma',
    code: 'lb-5349691605',
    unit: 'mg/dl',
    otherUnits: ['mg%', 'mmol/l'],
  },
  {
    name: 'Random blood sugar (Mol/Vol)',
    code: 'lb-7881503220',
    unit: 'mmol/l',
    otherUnits: ['mg/dl', 'mg%'],
  },
]

const unitKey = (unit: string) =>
  unit
    .toLowerCase()
    .replace(/[°\s]|deg(rees?)?/g, '')
    .replace(/s$/, '')

const isUnitOf = ({ unit, otherUnits = [] }: CatalogueVital, text: string) =>
  [unit, ...otherUnits].some((known) => unitKey(known) === unitKey(text))

/**
 * The unit of a reading that becomes one of this vital. Only a unit of other vitals is replaced: "38.2 °C" must not
 * become "38.2 F", nor "1.7 metres" 1.7 cm.
 */
export function unitOfReading(vital: CatalogueVital, unit: string): string {
  const belongsToOthers = !isUnitOf(vital, unit) && vitalCatalogue.some((other) => isUnitOf(other, unit))
  return !unit.trim() || belongsToOthers ? vital.unit : unit
}

/**
 * Splits "38.5 C" if its unit can stand in place of the current one: "38.5 C F" is neither. A remark stays with the value,
 * as in "210 (fasting)".
 */
export function splitTypedUnit(text: string, current: string): { value: string; unit: string } | undefined {
  const isKnown = (unit: string) =>
    vitalCatalogue.some((vital) => isUnitOf(vital, current) && isUnitOf(vital, unit))
  const [, value = '', unit = ''] = /^(.*\d)\s*([a-z°%/][a-z\d°%/ ]*)$/i.exec(text.trim()) ?? []
  if (isKnown(unit)) return { value, unit }
  const [, number, otherUnit = '', remark] = /^([\d.]+)\s*([a-z°%/]+)(\s\D+)$/i.exec(text.trim()) ?? []
  // "98% on room air" may stay as it is
  const isOther = isKnown(otherUnit) && unitKey(otherUnit) !== unitKey(current)
  return isOther ? { value: `${number}${remark}`, unit: otherUnit } : undefined
}
