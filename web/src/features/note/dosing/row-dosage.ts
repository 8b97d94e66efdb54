import {
  drugDetailsVersion,
  fieldText,
  getDrugDetails,
  recordOf,
  requestDrugDetails,
  subscribeDrugDetails,
} from '../catalogue'
import { dosageFormOf, type DosageForm } from './dosage-forms'

/** Joins the row attributes that make up an options key. */
export const UNIT_SEPARATOR = '\u001f'

/** Outside data that a dropdown's options depend on. */
export interface OptionSource {
  /** Starts loading what the options of this key need. */
  prime: (optionsKey: string) => void
  subscribe: (listener: () => void) => () => void
  getVersion: () => number
}

function medicineOf(optionsKey: string) {
  const [id = '', name = ''] = optionsKey.split(UNIT_SEPARATOR)
  return { id, name }
}

/** The form of a row's medicine: by the catalogue's details, else by its name. */
export function rowDosageForm(optionsKey: string): DosageForm | undefined {
  const { id, name } = medicineOf(optionsKey)
  const details = getDrugDetails(id, name)
  const dosage = recordOf(details?.dosage)
  return [dosage.unit_name, dosage.dosage_form, details?.product_type, name]
    .map((text) => dosageFormOf(fieldText(text)))
    .find(Boolean)
}

export const dosageOptionSource: OptionSource = {
  prime(optionsKey) {
    const { id, name } = medicineOf(optionsKey)
    requestDrugDetails(id, dosageFormOf(name) ? '' : name)
  },
  subscribe: subscribeDrugDetails,
  getVersion: drugDetailsVersion,
}
