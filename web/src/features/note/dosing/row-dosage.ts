import { fieldText, recordOf } from '@common/outside-data.ts'
import { drugDetailsVersion, getDrugDetails, requestDrugDetails, subscribeDrugDetails } from '../catalogue'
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
  const [id = '', name = '', originalName = ''] = optionsKey.split(UNIT_SEPARATOR)
  return { id, name, isTyped: name !== originalName }
}

/** The form of a row's medicine: by its name, else by the catalogue's details. */
export function rowDosageForm(optionsKey: string): DosageForm | undefined {
  const { id, name } = medicineOf(optionsKey)
  const details = getDrugDetails(id, name)
  const dosage = recordOf(details?.dosage)
  // Injections are measured in ml too, so that unit says least
  const unit = fieldText(dosage.unit_name)
  return [name, /^ml$/i.test(unit) ? '' : unit, dosage.dosage_form, details?.product_type, unit]
    .map((text) => dosageFormOf(fieldText(text)))
    .find(Boolean)
}

export const dosageOptionSource: OptionSource = {
  prime(optionsKey) {
    const { id, name, isTyped } = medicineOf(optionsKey)
    // A name that is being typed would be looked up at each key
    requestDrugDetails(id, isTyped || dosageFormOf(name) ? '' : name)
  },
  subscribe: subscribeDrugDetails,
  getVersion: drugDetailsVersion,
}
