/**
 * These constant tables pair stored codes with the labels shown for them. The lists feed choices
 * and keep their order, while the maps are merged into one lookup by the label resolver, so a code
 * in both maps would take the published label.
 */
export const VISIT_TYPES = [
  { value: 'OP', label: 'Out-patient' },
  { value: 'IP', label: 'In-patient' },
  { value: 'EM', label: 'Emergency' },
  { value: 'HH', label: 'Home Health' },
  { value: 'DC', label: 'Day Care' },
] as const

export const DATE_PRESETS = [
  { value: 'anytime', label: 'Any time' },
  { value: 'last30', label: 'Last 30 days' },
  { value: 'last6m', label: 'Last 6 months' },
  { value: 'lastYear', label: 'Last year' },
  { value: 'custom', label: 'Custom range' },
] as const

/**
 * Derived from the list, so a new preset extends this union by itself.
 */
export type DatePreset = (typeof DATE_PRESETS)[number]['value']

export const DOCUMENT_TYPE_LABELS: ReadonlyMap<string, string> = new Map([
  ['ps', 'Prescription'],
  ['lr', 'Lab Report'],
  ['dc', 'Discharge Summary'],
  ['vc', 'Vaccine Certificate'],
  ['in', 'Insurance'],
  ['iv', 'Invoice'],
  ['sc', 'Scan'],
  ['op', 'Other'],
])

/** Under these types the vault files notes that were published as such. */
export const PUBLISHED_TYPE_LABELS: ReadonlyMap<string, string> = new Map([
  ['ds', 'Discharge Summary'],
  ['ot', 'Other'],
])

export const ACCEPTED_UPLOAD_TYPES = '.pdf,.jpg,.jpeg,.png,image/*,application/pdf'
