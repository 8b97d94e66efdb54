import { PRESCRIPTION_VAULT_TYPE } from '@/core/app-constants'

/** What a note can be published as, with the type under which the vault files its PDF. */
export const PUBLISH_DOCUMENT_TYPES = [
  { id: 'prescription', name: 'Prescription', vaultType: PRESCRIPTION_VAULT_TYPE },
  { id: 'lab_report', name: 'Lab report', vaultType: 'lr' },
  { id: 'discharge_summary', name: 'Discharge summary', vaultType: 'ds' },
  { id: 'vaccine_certificate', name: 'Vaccine certificate', vaultType: 'vc' },
  { id: 'insurance', name: 'Insurance', vaultType: 'in' },
  { id: 'invoice', name: 'Invoice', vaultType: 'iv' },
  { id: 'scan', name: 'Scan', vaultType: 'sc' },
  { id: 'other', name: 'Other', vaultType: 'ot' },
] as const

export const DEFAULT_PUBLISH_DOCUMENT_TYPE = 'prescription'

export const vaultTypeOf = (id: string) => PUBLISH_DOCUMENT_TYPES.find((type) => type.id === id)?.vaultType
