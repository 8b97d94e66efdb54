// A prescription of Ravi's as a FHIR R4 bundle, with something for every kind of section.
import { medicineId } from '../../medical-database/medicines.ts'
import { sampleDoctor, samplePatients } from '../people.ts'

const SNOMED = 'http://snomed.info/sct'
const MEDICAL_DATABASE = 'https://localhost/mdb'

/**
 * Three ways to code a concept: with the SNOMED system, with no system for plain status and
 * category codes, and with the medical database's system. The system tells a reader which list the
 * code belongs to.
 */
const snomed = (code: string, display: string) => ({ coding: [{ system: SNOMED, code, display }] })
const coded = (code: string, display?: string) => ({ coding: [{ code, display }] })
/**
 * For codes that the sample medical database also uses: medicine ids from medicineId, and lab ids
 * in the form that labs.ts builds.
 */
const known = (code: string, display: string) => ({ coding: [{ system: MEDICAL_DATABASE, code, display }] })
/**
 * Returns a fragment, to be passed as `fields` or spread among others, as the headache does.
 */
const note = (text: string) => ({ note: [{ text }] })

/**
 * The category carries the meaning here: symptoms, vital signs, examination, social history, lab
 * results and free-text surveys are all Observations and differ by that code. `fields` comes last,
 * so it could replace any default.
 */
const observation = (category: string, code: object, fields: object) => ({
  resourceType: 'Observation',
  status: 'final',
  category: [coded(category)],
  code,
  ...fields,
})

const condition = (category: string, code: object, fields: object) => ({
  resourceType: 'Condition',
  category: [coded(category)],
  clinicalStatus: coded('active', 'active'),
  code,
  ...fields,
})

/**
 * Takes a complete concept as its category, where observation and condition take a bare code and
 * wrap it. Lab orders, surgical procedures and referrals are told apart by it.
 */
const serviceRequest = (category: object, code: object, fields: object = {}) => ({
  resourceType: 'ServiceRequest',
  status: 'active',
  category: [category],
  code,
  ...fields,
})

/**
 * The intent separates advice that is settled ('plan') from an idea still open ('proposal').
 */
const carePlan = (intent: string, fields: object) => ({ resourceType: 'CarePlan', intent, ...fields })

/**
 * The amount and the route are fixed; only the schedule, the wording of the time and the optional
 * text vary. Without a text the property is undefined, and JSON.stringify leaves it out.
 */
const dosage = (repeat: object, timing: string, text?: string) => ({
  text,
  doseAndRate: [{ doseQuantity: { value: 1, unit: 'tablet' } }],
  timing: { repeat, code: { text: timing } },
  route: { text: 'Oral' },
})

/**
 * Each further argument is one more step of the same medicine. Prednisolone uses two, three days
 * on the higher dose and then three on the lower, and their order is the order of the taper. The
 * name serves both as the lookup key and as the displayed text.
 */
const medication = (name: string, ...dosageInstruction: object[]) => ({
  resourceType: 'MedicationRequest',
  status: 'active',
  medicationCodeableConcept: known(medicineId(name), name),
  dosageInstruction,
})

/**
 * Once a day for the given number of days. Cholecalciferol writes its weekly schedule out instead,
 * and atorvastatin leaves the duration out, as it is ongoing.
 */
const daily = (duration: number) => ({
  frequency: 1,
  period: 1,
  periodUnit: 'd',
  duration,
  durationUnit: 'd',
})

/**
 * Every date in the bundle is counted from `date`, so the prescription keeps its inner order
 * whenever it is made. The caller passes a moment ten days ago. That puts day(-2) at 12 days ago,
 * the age of the newest lab report, whose glycated haemoglobin is 6.1 as well, and day(-363) at
 * 373 days ago, between admission and discharge.
 */
export function samplePrescription(date: Date) {
  // Negative offsets lie before the prescription, positive ones after it. The result is the
  // calendar day in UTC. Cutting it to four characters, as for prediabetes, leaves a year alone,
  // which FHIR accepts as a partial date.
  const day = (offset: number) => new Date(date.getTime() + offset * 86_400_000).toISOString().slice(0, 10)
  const mmHg = (name: string, value: number) => ({
    code: { text: name },
    valueQuantity: { value, unit: 'mmHg' },
  })
  // The Composition has to come first, as FHIR requires of a document bundle. Some texts hold
  // characters that HTML or Markdown gives a meaning, such as '<target', '2*5 mg', the bold
  // counselling text and the rows split by '|', so keep them exactly as they are when editing. The
  // custom section carries its name and value as a JSON string inside a note, which must stay
  // parseable.
  const resources = [
    {
      resourceType: 'Composition',
      identifier: { value: 'sample-rx-1' },
      date: date.toISOString(),
      author: [{ reference: `Practitioner/${sampleDoctor.oid}`, display: 'Dr. Asha Sample' }],
      subject: { reference: `Patient/${samplePatients.ravi.oid}`, display: samplePatients.ravi.name },
    },
    observation('symptom', snomed('25064002', 'Headache'), {
      valueString: 'Mild',
      effectiveDateTime: day(-14),
      ...note('In the morning, at the back of the head'),
    }),
    observation('symptom', snomed('84229001', 'Fatigue'), {}),
    observation('vital-signs', snomed('75367002', 'Blood pressure'), {
      component: [mmHg('Systolic', 148), mmHg('Diastolic', 92)],
    }),
    observation('vital-signs', snomed('78564009', 'Pulse rate'), {
      valueQuantity: { value: 78, unit: '/min' },
    }),
    observation('vital-signs', snomed('27113001', 'Weight'), { valueQuantity: { value: 82, unit: 'kg' } }),
    observation('exam', { text: 'Ankle oedema' }, { interpretation: [coded('NEG')] }),
    condition('encounter-diagnosis', snomed('59621000', 'Essential hypertension'), {
      verificationStatus: coded('confirmed', 'confirmed'),
      severity: snomed('255604002', 'Mild'),
    }),
    condition('encounter-diagnosis', snomed('34713006', 'Vitamin D deficiency'), {}),
    condition('problem-list-item', snomed('714628002', 'Prediabetes'), {
      onsetDateTime: day(-630).slice(0, 4),
    }),
    observation('social-history', { text: 'Smoking' }, { valueString: 'Stopped' }),
    {
      resourceType: 'AllergyIntolerance',
      clinicalStatus: coded('active'),
      category: ['medication'],
      criticality: 'low',
      code: { text: 'Amoxicillin' },
      reaction: [{ manifestation: [{ text: 'Rash' }], severity: 'mild' }],
    },
    {
      resourceType: 'FamilyMemberHistory',
      relationship: { text: 'Father' },
      condition: [{ code: { text: 'Myocardial infarction' }, onsetAge: { value: 58, unit: 'years' } }],
    },
    {
      resourceType: 'Procedure',
      status: 'completed',
      code: { text: 'Appendectomy' },
      performedDateTime: day(-363),
    },
    medication(
      'Amlodipine 5 mg Tablet',
      dosage(daily(90), 'In the morning', 'Review the dose if SBP <target and HR >60'),
    ),
    medication(
      'Cholecalciferol 60000 IU Capsule',
      dosage({ frequency: 1, period: 1, periodUnit: 'wk', duration: 8, durationUnit: 'wk' }, 'After food'),
    ),
    medication(
      'Prednisolone 5 mg Tablet',
      dosage(daily(3), 'After food', '2*5 mg for 3 days'),
      dosage(daily(3), 'After food', 'Then 5 mg for 3 days'),
    ),
    {
      resourceType: 'MedicationStatement',
      status: 'active',
      medicationCodeableConcept: known(medicineId('Atorvastatin 10 mg Tablet'), 'Atorvastatin 10 mg Tablet'),
      dosage: [dosage({ frequency: 1, period: 1, periodUnit: 'd' }, 'At bedtime')],
      effectiveDateTime: day(-180),
    },
    serviceRequest(snomed('108252007', 'Laboratory procedure'), known('lab-creatinine', 'Creatinine'), {
      occurrenceDateTime: day(28),
    }),
    observation('laboratory', known('lab-glycated-haemoglobin', 'Glycated haemoglobin'), {
      valueQuantity: { value: 6.1, unit: '%' },
      referenceRange: [{ low: { value: 4 }, high: { value: 5.6 } }],
      interpretation: [coded('H')],
      effectiveDateTime: day(-2),
    }),
    observation(
      'laboratory',
      { text: 'Troponin I' },
      {
        valueQuantity: { comparator: '<', value: 0.01, unit: 'ng/mL' },
        referenceRange: [{ high: { value: 0.04 } }],
        interpretation: [coded('N')],
        effectiveDateTime: day(-2),
      },
    ),
    serviceRequest(
      snomed('387713003', 'Surgical procedure'),
      { text: 'Excision of a skin tag' },
      note('Neck, left'),
    ),
    carePlan('plan', { description: 'Keep salt under 5 g a day' }),
    carePlan('plan', { description: 'Walk for 30 minutes on five days a week' }),
    carePlan('proposal', { description: 'Consider a second drug if the pressure stays above 140/90' }),
    { resourceType: 'Appointment', status: 'proposed', start: day(30), comment: 'Bring the home readings' },
    serviceRequest(
      snomed('3457005', 'Patient referral'),
      { text: 'Dr. Kiran Sample' },
      note('Fundus examination'),
    ),
    observation(
      'survey',
      { text: 'Home readings' },
      { valueString: 'Day | Morning | Evening\nMonday | 146/90 | 138/86\nTuesday | 150/94 | 140/88' },
    ),
    observation('survey', { text: 'Counselling' }, { valueString: 'Explained **how to measure** at home.' }),
    carePlan('plan', {
      category: [{ text: 'custom_section' }],
      title: 'Targets',
      note: [{ text: '{"name": "Blood pressure", "value": "Under 130/80"}' }],
    }),
  ]
  // Ids follow the position, from r1 for the Composition, so a resource inserted in the middle
  // renumbers those after it. The id is set before the spread, so a resource that brought its own
  // would keep it.
  return {
    resourceType: 'Bundle',
    type: 'document',
    entry: resources.map((resource, index) => ({ resource: { id: `r${index + 1}`, ...resource } })),
  }
}
