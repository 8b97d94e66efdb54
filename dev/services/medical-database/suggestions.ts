// The referral directory and a sample doctor's prescribing habits. None of these people exists.

import { rowsOf, slug } from './entries.ts'
import { medicineId } from './medicines.ts'
import { diagnosisId } from './terms.ts'

/**
 * The id is the slug of the whole name, title included: dr-anita-sample. Two doctors with the same
 * name would share an id.
 */
export const referralDoctors = rowsOf(`
Dr. Anita Sample | Cardiology
Dr. Arjun Sample | Orthopaedics
Dr. Farah Sample | Pulmonology
Dr. Kiran Sample | ENT
Dr. Leela Sample | Endocrinology
Dr. Neel Sample | Dentistry
Dr. Thomas Sample | General Surgery
`).map(([name = '', specialization = '']) => ({ doctor_id: slug(name), name, specialization }))

/**
 * The columns are medicine, dosage, frequency, duration, and then one or more diagnoses. Medicines
 * and diagnoses must be spelled as in their own tables: a mismatch raises no error, but gives an
 * id that matches nothing.
 */
const habits = rowsOf(`
Paracetamol 650 mg Tablet | 1 tablet | Thrice a day (TDS) | 3 days | Viral fever | Viral upper respiratory tract infection
Cetirizine 10 mg Tablet | 1 tablet | At bedtime (HS) | 5 days | Allergic rhinitis | Viral upper respiratory tract infection
Dextromethorphan 10 mg/5 ml Syrup | 10 ml | Thrice a day (TDS) | 5 days | Viral upper respiratory tract infection
Fluticasone 50 mcg Nasal Spray | 1 spray in each nostril | Once a day (OD) | 1 month | Allergic rhinitis
Amlodipine 5 mg Tablet | 1 tablet | 1-0-0 | 3 months | Essential hypertension
Telmisartan 40 mg Tablet | 1 tablet | 1-0-0 | 3 months | Essential hypertension
Metformin 500 mg Tablet | 1 tablet | 1-0-1 | 3 months | Type 2 diabetes mellitus
Atorvastatin 10 mg Tablet | 1 tablet | 0-0-1 | 3 months | Dyslipidaemia | Type 2 diabetes mellitus
Pantoprazole 40 mg Tablet | 1 tablet | 1-0-0 | 2 weeks | Gastritis | Gastro-oesophageal reflux disease
Oral rehydration salts 21 g Sachet | 1 sachet | SOS | 3 days | Acute gastroenteritis
Ondansetron 4 mg Tablet | 1 tablet | SOS | 2 days | Acute gastroenteritis
Salbutamol 100 mcg Inhaler | 2 puffs | SOS | Until next visit | Asthma
Budesonide 200 mcg Inhaler | 1 puff | Twice a day (BD) | 3 months | Asthma
`).map(([name = '', dosage, frequency, duration, ...diagnoses]) => ({
  id: medicineId(name),
  name,
  sig: { dosage, frequency, duration },
  diagnosisIds: diagnoses.map(diagnosisId),
}))

export interface MemoryQuery {
  id?: string
  /**
   * Medicines to leave out of the suggestions.
   */
  context_ids?: string[]
  diagnosis_ids?: string[]
}

/** The usual dosing of the medicine, and the medicines usually given for the same diagnoses. */
export function memorySuggestions({ id, context_ids = [], diagnosis_ids = [] }: MemoryQuery) {
  // With an unknown or missing id this is undefined: sig is then empty, and medications can come
  // only from diagnosis_ids.
  const own = habits.find((habit) => habit.id === id)
  // Diagnoses in the query take the place of the medicine's own. For Metformin 500 mg without any,
  // the wanted diagnosis is type 2 diabetes, which suggests Atorvastatin 10 mg.
  const wanted = diagnosis_ids.length ? diagnosis_ids : (own?.diagnosisIds ?? [])
  // A habit qualifies when it shares at least one wanted diagnosis. The medicine itself is never
  // suggested.
  const medications = habits
    .filter((habit) => habit !== own && !context_ids.includes(habit.id))
    .filter((habit) => habit.diagnosisIds.some((diagnosis) => wanted.includes(diagnosis)))
    .map((habit) => ({ medication_id: habit.id, drug_name: habit.name, ...habit.sig }))
  return { sig: own?.sig ?? {}, medications }
}
