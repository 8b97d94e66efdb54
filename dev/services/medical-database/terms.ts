// Diagnoses, symptoms, lab tests, procedures and allergens. Sample data for development.

import { rowsOf, slug } from './entries.ts'

/**
 * Must give the same id as the diagnoses list below, where coded adds the prefix "dx" itself. The
 * prescribing habits in suggestions.ts are linked to diagnoses through this function, so changing
 * one prefix alone would break that link.
 */
export const diagnosisId = (name: string) => `dx-${slug(name)}`

/**
 * Rows hold a name, a code and optionally a common name, which falls back to the name. "Asthma |
 * J45.9" gives the id dx-asthma, with "Asthma" as name, common_name and icd10_name.
 */
const coded = (prefix: string, table: string) =>
  rowsOf(table).map(([name = '', icd10_code = '', common_name = name]) => ({
    id: `${prefix}-${slug(name)}`,
    name,
    common_name,
    icd10_code,
    icd10_name: name,
  }))

/**
 * Common names can be searched too, but rank lower: "fever" lists Dengue fever, Typhoid fever and
 * Viral fever before Allergic rhinitis, which matches through "Hay fever".
 */
export const diagnoses = coded(
  'dx',
  `
Acne vulgaris | L70.0
Acute bronchitis | J20.9
Acute gastroenteritis | A09
Acute otitis media | H66.9 | Ear infection
Acute pharyngitis | J02.9
Acute sinusitis | J01.9
Acute tonsillitis | J03.9
Allergic rhinitis | J30.4 | Hay fever
Anxiety disorder | F41.9
Asthma | J45.9
Atopic dermatitis | L20.9 | Eczema
Atrial fibrillation | I48.9
Benign prostatic hyperplasia | N40 | BPH
Cellulitis | L03.9
Cervical spondylosis | M47.8
Chronic kidney disease | N18.9 | CKD
Chronic obstructive pulmonary disease | J44.9 | COPD
Conjunctivitis | H10.9
Coronary artery disease | I25.1 | CAD
Dengue fever | A97.9
Depressive episode | F32.9 | Depression
Dyslipidaemia | E78.5 | High cholesterol
Epilepsy | G40.9
Essential hypertension | I10 | High blood pressure
Gastritis | K29.7
Gastro-oesophageal reflux disease | K21.9 | GERD
Gout | M10.9
Haemorrhoids | K64.9 | Piles
Heart failure | I50.9
Hypothyroidism | E03.9
Iron deficiency anaemia | D50.9
Irritable bowel syndrome | K58.9 | IBS
Kidney stone | N20.0
Malaria | B54
Migraine | G43.9
Obesity | E66.9
Osteoarthritis of knee | M17.9
Pneumonia | J18.9
Polycystic ovary syndrome | E28.2 | PCOS
Pulmonary tuberculosis | A15.0 | TB
Scabies | B86
Tinea corporis | B35.4 | Ringworm
Type 1 diabetes mellitus | E10.9
Type 2 diabetes mellitus | E11.9
Typhoid fever | A01.0
Urinary tract infection | N39.0 | UTI
Viral fever | B34.9
Viral upper respiratory tract infection | J06.9 | URTI
Vitamin D deficiency | E55.9
`,
)

/**
 * Codes are not unique here: Cough and Dry cough share R05, Nausea and Vomiting share R11. Use the
 * id, which comes from the name, to tell entries apart.
 */
export const symptoms = coded(
  'sx',
  `
Abdominal pain | R10.4 | Stomach ache
Back pain | M54.9
Breathlessness | R06.0 | Shortness of breath
Chest pain | R07.4
Constipation | K59.0
Cough | R05
Diarrhoea | K52.9 | Loose motions
Dizziness | R42 | Giddiness
Dry cough | R05
Dysuria | R30.0 | Burning urination
Ear pain | H92.0
Fatigue | R53 | Tiredness
Fever | R50.9
Headache | R51
Heartburn | R12
Insomnia | G47.0
Itching | L29.9
Joint pain | M25.5
Loss of appetite | R63.0
Nausea | R11
Pallor | R23.1
Palpitations | R00.2
Pedal oedema | R60.0 | Swollen feet
Rash | R21
Runny nose | J34.8
Sore throat | R07.0
Vomiting | R11
Weight loss | R63.4
Wheeze | R06.2
`,
)

/**
 * Wraps each choice in an object, so that these groups have the same shape as the one below.
 */
const radio = (name: string, ...values: string[]) => ({
  name,
  type: 'radio',
  properties: values.map((value) => ({ name: value })),
})

/**
 * Offered for every term. name_p is the plural, made by adding "s", so a new unit must form its
 * plural that way.
 */
const since = {
  name: 'Since',
  type: 'prefix-suggest',
  properties: ['Hour', 'Day', 'Week', 'Month', 'Year'].map((name) => ({ name, name_p: `${name}s` })),
}

/**
 * The patterns are tested against ids, not names, so they must be in lower case with hyphens for
 * spaces. They match anywhere in the id: "pain" covers sx-back-pain and sx-joint-pain. Keep them
 * without the g flag, with which test would remember its position between calls and miss matches.
 */
const groupsByTerm: [RegExp, ReturnType<typeof radio>][] = [
  [/fever/, radio('Pattern', 'Continuous', 'Intermittent', 'Evening rise', 'With chills')],
  [/cough/, radio('Sputum', 'None', 'White', 'Yellow', 'Blood-stained')],
  [/pain|headache|knee|otitis/, radio('Laterality', 'Left', 'Right', 'Bilateral')],
  [/diabetes|hypertension|asthma/, radio('Control', 'Well controlled', 'Poorly controlled')],
]

export function propertyGroupsOf(termId: string) {
  const own = groupsByTerm.filter(([pattern]) => pattern.test(termId)).map(([, group]) => group)
  // The common group comes first, then the matching ones in table order: sx-dry-cough gets Since
  // with order 0 and Sputum with order 1, while sx-nausea gets Since alone. The groups are shared
  // between calls, so the order is set on copies.
  return [since, ...own].map((group, order) => ({ ...group, order }))
}

/** Single readings, as they appear in a report. */
export const labReadings = rowsOf(`
Alanine aminotransferase | SGPT | U/L
Albumin | Albumin | g/dL | g/L
Alkaline phosphatase | ALP | U/L
Aspartate aminotransferase | SGOT | U/L
Bilirubin, total | Bilirubin | mg/dL | µmol/L
C-reactive protein | CRP | mg/L
Calcium | Calcium | mg/dL | mmol/L
Cholesterol, total | Cholesterol | mg/dL | mmol/L
Creatinine | Creatinine | mg/dL | µmol/L
Erythrocyte sedimentation rate | ESR | mm/h
Fasting blood sugar | FBS | mg/dL | mmol/L
Ferritin | Ferritin | ng/mL
Glycated haemoglobin | HbA1c | % | mmol/mol
Haemoglobin | Hb | g/dL | g/L
HDL cholesterol | HDL | mg/dL | mmol/L
International normalised ratio | INR
LDL cholesterol | LDL | mg/dL | mmol/L
Platelet count | Platelets | 10³/µL | lakh/µL
Postprandial blood sugar | PPBS | mg/dL | mmol/L
Potassium | K | mmol/L
Sodium | Na | mmol/L
Thyroid-stimulating hormone | TSH | mIU/L
Triglycerides | TG | mg/dL | mmol/L
Urea | Urea | mg/dL | mmol/L
Uric acid | Uric acid | mg/dL
Vitamin B12 | B12 | pg/mL
Vitamin D | 25-OH vitamin D | ng/mL | nmol/L
White cell count | WBC | /µL | 10³/µL
`).map(([name = '', common_name = name, ...units]) => ({
  id: `lab-${slug(name)}`,
  name,
  common_name,
  all_units: units.map((unit) => ({ name: unit })),
}))

/**
 * Parses a list of entries separated by a semicolon and whitespace. Line breaks count as
 * whitespace, so a list may wrap, but a semicolon with no space after it does not separate.
 */
const named = (prefix: string, list: string) =>
  list
    .trim()
    .split(/;\s+/)
    .map((entry) => {
      // "Chest X-ray = CXR" gives the name "Chest X-ray", the common name "CXR" and, with the
      // prefix lab, the id lab-chest-x-ray. Without " = " the name serves as both.
      const [name = '', common_name = name] = entry.split(' = ')
      return { id: `${prefix}-${slug(name)}`, name, common_name }
    })

/** What can be ordered: panels and imaging as well as single readings. */
export const labTests = [
  ...named(
    'lab',
    `Complete blood count = CBC; Liver function tests = LFT; Kidney function tests = KFT; Lipid profile;
     Thyroid profile = TFT; Urine routine and microscopy; Urine culture; Blood culture; Stool routine;
     Dengue NS1 antigen; Malaria antigen; Chest X-ray = CXR; Electrocardiogram = ECG; Echocardiogram = Echo;
     Ultrasound of abdomen = USG; CT of head; MRI of lumbar spine; Spirometry = PFT`,
  ),
  ...labReadings.map(({ id, name, common_name }) => ({ id, name, common_name })),
]

/**
 * Abbreviations are found through the common name: "TKR" finds Total knee replacement. For "knee",
 * Knee arthroscopy comes first because its name starts with the query.
 */
export const procedures = named(
  'proc',
  `Appendicectomy; Caesarean section = LSCS; Cataract surgery; Colonoscopy; Coronary angiography = CAG;
   Coronary angioplasty = PTCA; Coronary artery bypass graft = CABG; Dental extraction; Ear syringing;
   Haemodialysis; Haemorrhoidectomy; Hysterectomy; Incision and drainage; Inguinal hernia repair;
   Knee arthroscopy; Laparoscopic cholecystectomy = Gallbladder removal; Nebulisation; Septoplasty; Skin biopsy;
   Suturing; Thyroidectomy; Tonsillectomy; Total hip replacement = THR; Total knee replacement = TKR;
   Upper GI endoscopy = Gastroscopy; Wound dressing`,
)

/**
 * Drug allergies are not here but in substances, in medicines.ts. "Cow's milk" gets the id
 * allergy-cow-s-milk, and a query with the apostrophe still matches, because search turns both
 * sides into slugs.
 */
export const allergens = named(
  'allergy',
  `Bee sting; Cat dander; Contrast dye; Cow's milk; Dog dander; Egg; Fish; House dust mite; Latex; Mould; Nickel;
   Peanut; Pollen; Sesame; Shellfish; Soy; Tree nuts; Wheat`,
)
