/*
 * Checks the conversion of FHIR bundles into sections from the outside, through
 * fhirBundleToSections alone. Small factories build minimal resources, and convert wraps them in a
 * bundle. The expectations then look at the plain text of the sections, at the first row of the
 * first table, or at the header, the diagnostics and the names that were not shown. Many cases are
 * rows of a table, with the input beside the text it must give.
 */
import { samplePrescription } from '@services/sample/records/prescription.ts'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { settings } from '@/core/settings'
import { fhirBundleToSections, sectionPlainText, type TablePayload } from '.'

/**
 * The entries get no fullUrl, so a reference to one of these resources can only be resolved
 * through its id. Tests that need an address build the bundle themselves.
 */
const convert = (...resources: object[]) =>
  fhirBundleToSections({ entry: resources.map((resource) => ({ resource })) })
/**
 * Puts the name of each section before its lines, so index 0 is the first section's name and index
 * 1 its first line of text.
 */
const textOf = (...resources: object[]) =>
  convert(...resources).sections.flatMap((section) => [section.display_name, ...sectionPlainText(section)])
/**
 * Works only if the first section is a table with a row. Resources that fill an earlier section
 * would change which table is read, as sections come in display order.
 */
const firstRow = (...resources: object[]) =>
  (convert(...resources).sections[0]!.payload as TablePayload).rows[0]!

/**
 * Gives the code without a system or a display, so the tests that use it also require that the
 * code alone is recognised.
 */
const coded = (code: string) => ({ coding: [{ code }] })
/**
 * The extra fields are spread last and can replace what comes before them; some cases pass their
 * own code that way, and leave the text empty.
 */
const categorised =
  (resourceType: string) =>
  (category: string, text: string, fields: object = {}) => ({
    resourceType,
    category: [coded(category)],
    code: { text },
    ...fields,
  })
const observation = categorised('Observation')
const condition = categorised('Condition')
const request = categorised('ServiceRequest')
/**
 * Each argument is one dosage instruction, so several make a drug that is taken in steps. Without
 * arguments the list is empty, and only the name is left to show.
 */
const drug = (...dosageInstruction: object[]) => ({
  resourceType: 'MedicationRequest',
  medicationCodeableConcept: { text: 'Drug' },
  dosageInstruction,
})
/**
 * The category is given as text and not as a coding. Each further argument becomes a note of its
 * own, and so an item of the section.
 */
const customSection = (title: string, ...notes: string[]) => ({
  resourceType: 'CarePlan',
  category: [{ text: 'custom_section' }],
  title,
  note: notes.map((text) => ({ text })),
})

it('reads a whole prescription and leaves the bundle unchanged', () => {
  // The time has no zone and is read as local, and noon keeps the day clear of midnight. The dates
  // expected below follow from it: 30 days after 15 March is 14 April.
  const bundle = samplePrescription(new Date('2024-03-15T12:00:00'))
  // A deep copy has to be taken before the conversion. Comparing the bundle with itself afterwards
  // would hide a change made to it.
  const before = structuredClone(bundle)
  const { header, sections, diagnostics } = fhirBundleToSections(bundle)
  expect(bundle).toEqual(before)
  expect(diagnostics).toEqual([])
  expect(header).toMatchObject({ prescriptionId: 'sample-rx-1', doctorName: 'Dr. Asha Sample', pdfUrl: null })
  // Number 15 is absent because the sample has no admission to show, and the free-form sections
  // still start at 16. A renumbering that closed the gap would fail here.
  expect(sections.map(({ order, key }) => `${order} ${key}`).slice(-6)).toEqual([
    '12 clinical_notes',
    '13 follow_up',
    '14 referral',
    '16 home_readings',
    '17 counselling',
    '18 targets',
  ])
  // Order and additional lines don't matter to arrayContaining, so this samples one or two lines
  // from many sections without fixing the whole text.
  expect(sections.flatMap(sectionPlainText)).toEqual(
    expect.arrayContaining([
      '- Headache (Mild) — Since: 01 Mar 2024 | Note: In the morning, at the back of the head',
      '- Blood pressure — Value: 148/92; Unit: mmHg',
      '- Ankle oedema — Status: Absent',
      '- Essential hypertension — Status: Confirmed; Severity: Mild',
      '- Prediabetes — Status: Yes; Since: 2022',
      'Drug allergies:',
      '- Amoxicillin — Status: Yes; Reaction: Rash (mild); Criticality: Low',
      '- Myocardial infarction — Since: age 58 years; Relation: Father',
      '- Creatinine — Test On: 12 Apr 2024',
      '- Troponin I — Value: <0.01; Unit: ng/mL; Reference Range: < 0.04; Status: Normal; Date: 13 Mar 2024',
      'Follow-up date: 14 Apr 2024 (30 days)',
      '- Monday — Morning: 146/90; Evening: 138/86',
      'Blood pressure: Under 130/80',
    ]),
  )
})

describe('dosage', () => {
  // A frequency without a period is read as a daily one, and a period without a frequency as one
  // time. Weekdays replace a missing period, as in "every Monday", but follow a stated one. A
  // duration in minutes is how long one dose takes, "over 60 minutes", while a duration without a
  // unit says nothing. An unknown unit such as "cycle" is printed as it stands.
  it.each([
    [{ frequency: 3 }, '3 times a day'],
    [{ frequency: 1, period: 1, periodUnit: 'wk' }, '1 time a week'],
    [{ frequency: 1, period: 8, periodUnit: 'h' }, '1 time every 8 hours'],
    [{ period: 1, periodUnit: 'h' }, '1 time an hour'],
    [
      { frequency: 1, frequencyMax: 2, period: 4, periodMax: 6, periodUnit: 'h' },
      '1-2 times every 4-6 hours',
    ],
    [{ frequency: 1, period: 1, periodUnit: 'cycle' }, '1 time every 1 cycle'],
    [{ duration: 5 }, ''],
    [{ frequency: 1, dayOfWeek: ['mon'] }, '1 time every Monday'],
    [
      { frequency: 1, period: 1, periodUnit: 'wk', dayOfWeek: ['mon', 'thu'] },
      '1 time a week, on Monday, Thursday',
    ],
    [
      { frequency: 1, period: 1, periodUnit: 'd', duration: 60, durationUnit: 'min' },
      '1 time a day, over 60 minutes',
    ],
  ])('reads %j as "%s"', (repeat, frequency) => {
    expect(firstRow(drug({ timing: { repeat } })).frequency).toBe(frequency)
  })

  // An instruction that states how often to take the drug replaces the computed rate: "Take 1
  // tablet twice daily" wins over a frequency of 1. One that merely contains "daily" is added
  // after it, so "Check your sugar daily" doesn't hide "2 times a day", and a weekly drug still
  // reads as weekly. "SOS" already means as needed, which is therefore not said again.
  it.each([
    [{ asNeededBoolean: true }, 'As needed'],
    [
      { asNeededBoolean: true, maxDosePerAdministration: { value: 2, unit: 'mg' } },
      'at most 2 mg at a time, as needed',
    ],
    [{ asNeededBoolean: true, timing: { repeat: { frequency: 4 } } }, '4 times a day, as needed'],
    [{ asNeededBoolean: false, timing: { repeat: { frequency: 4 } } }, '4 times a day'],
    [
      { additionalInstruction: [{ text: 'Check your sugar daily' }], timing: { repeat: { frequency: 2 } } },
      '2 times a day, Check your sugar daily',
    ],
    [
      {
        additionalInstruction: [{ text: 'Take 1 tablet twice daily' }],
        timing: { repeat: { frequency: 1 } },
      },
      'Take 1 tablet twice daily',
    ],
    [
      { asNeededCodeableConcept: { text: 'Pain' }, additionalInstruction: [{ text: '1-0-1' }] },
      '1-0-1, as needed (Pain)',
    ],
    [{ asNeededBoolean: true, additionalInstruction: [{ text: 'SOS' }] }, 'SOS'],
    [
      {
        additionalInstruction: [{ text: 'Folic acid daily' }],
        timing: { repeat: { frequency: 1, period: 1, periodUnit: 'wk' } },
      },
      '1 time a week, Folic acid daily',
    ],
  ])('distinguishes an as-needed or weekly drug from a daily one (%#)', (dosage, frequency) => {
    expect(firstRow(drug(dosage)).frequency).toBe(frequency)
  })

  // The bounds give the length of the course, and 60 minutes beside them are left out of it.
  // Minutes without bounds leave the column empty, since they belong to a single dose. A count is
  // shown as doses, and a duration that is not a number gives no text, where "NaN days" would be
  // nonsense.
  it.each([
    [{ boundsDuration: { value: 6, code: 'wk' }, duration: 60, durationUnit: 'min' }, '6 weeks'],
    [{ duration: 60, durationUnit: 'min' }, ''],
    [{ boundsPeriod: { end: '2024-03-05' } }, 'until 05 Mar 2024'],
    [{ frequency: 1, count: 1 }, '1 dose'],
    [{ duration: Number.NaN, durationUnit: 'd' }, ''],
  ])('reads the length of the course %j as "%s"', (repeat, duration) => {
    expect(firstRow(drug({ timing: { repeat } })).duration).toBe(duration)
  })

  it('says only once when a drug is taken', () => {
    // The text and the code PC both mean after a meal. Joining them without a comparison would
    // print the same thing twice.
    const timing = { code: { text: 'After meal' }, repeat: { when: ['PC'] } }
    expect(firstRow(drug({ timing })).timing).toBe('After meal')
  })

  it('keeps the instruction, the frequency and the notes beside each other', () => {
    // Each part has its own column. The free text goes to the notes, ahead of the note of the
    // resource, and the additional instruction goes behind the frequency. The offset of 30 is read
    // together with PCM as "30 minutes after breakfast". The dose range takes its unit from the
    // high end, as the low one has none.
    const dosage = {
      text: 'Swallow whole',
      additionalInstruction: [{ text: 'With food' }],
      doseAndRate: [{ doseRange: { low: { value: 1 }, high: { value: 2, unit: 'tablet' } } }],
      timing: { code: { text: 'BD' }, repeat: { frequency: 2, when: ['PCM'], offset: 30 } },
    }
    expect(firstRow({ ...drug(dosage), note: [{ text: 'Stop if dizzy' }] })).toMatchObject({
      dosage: '1-2 tablet',
      frequency: '2 times a day, With food',
      timing: 'BD, 30 minutes after breakfast',
      notes: 'Swallow whole\nStop if dizzy',
    })
  })

  // A reference can point into the resource itself with "#", to a type and id, or to the fullUrl
  // of an entry. If nothing is found the display of the reference is used, and after that a fixed
  // text, so that the drug is never dropped without a trace.
  it.each([
    [{ reference: '#m1' }, 'Contained'],
    [{ reference: 'Medication/m2' }, 'Bundled'],
    [{ reference: 'urn:uuid:2' }, 'Bundled'],
    [{ reference: 'Medication/elsewhere', display: 'Displayed' }, 'Displayed'],
    [{ reference: 'Medication/elsewhere' }, 'Unknown medicine'],
  ])('names a drug that is given by the reference %j', (medicationReference, name) => {
    const medication = (id: string, text: string) => ({ resourceType: 'Medication', id, code: { text } })
    const order = {
      resourceType: 'MedicationRequest',
      contained: [medication('m1', 'Contained')],
      medicationReference,
    }
    // The bundled medicine has an id as well as a fullUrl that doesn't contain it, so the two ways
    // of finding it are tested apart.
    const entry = [{ fullUrl: 'urn:uuid:2', resource: medication('m2', 'Bundled') }, { resource: order }]
    expect(fhirBundleToSections({ entry }).sections.flatMap(sectionPlainText)).toEqual([`- ${name}`])
  })

  it('names the strength of a medicine that is given by reference', () => {
    const strength = { numerator: { value: 250, unit: 'mg' }, denominator: { value: 5, unit: 'mL' } }
    const ingredient = [{ itemCodeableConcept: { text: 'Amoxicillin' }, strength }]
    const order = { resourceType: 'MedicationRequest', medicationReference: { reference: 'Medication/m' } }
    // Without a name of its own the medicine takes that of its ingredient, followed by the
    // strength. A brand name gets the strength in brackets, unless it already holds the number:
    // "Amoxil 250" is left alone, where adding 250 mg/5 mL would say it twice.
    for (const [code, name] of [
      [undefined, 'Amoxicillin 250 mg/5 mL'],
      [{ text: 'Amoxil' }, 'Amoxil (250 mg/5 mL)'],
      [{ text: 'Amoxil 250' }, 'Amoxil 250'],
    ])
      expect(firstRow({ resourceType: 'Medication', id: 'm', code, ingredient }, order).drug_name).toBe(name)
  })

  // Blood is taken for granted and not mentioned. Other specimens are added to the name, because
  // 45 for glucose reads very differently in spinal fluid.
  it.each([
    [{ display: 'Spinal fluid' }, 'Glucose (Spinal fluid)'],
    [{ reference: 'Specimen/s1' }, 'Glucose (Urine)'],
    [{ display: 'Venous blood' }, 'Glucose'],
  ])('says that a result is not of the blood: %j', (specimen, test) => {
    // Present in all the cases but referred to in only one, so a specimen that merely lies in the
    // bundle must not be attached to the result.
    const urine = { resourceType: 'Specimen', id: 's1', type: { text: 'Urine' } }
    const glucose = observation('laboratory', 'Glucose', { valueInteger: 45, specimen })
    expect(firstRow(urine, glucose).test_name).toBe(test)
  })

  it('keeps the written frequency of a current drug that is taken as needed', () => {
    const dosage = [{ text: 'Up to twice daily', asNeededBoolean: true }]
    // A MedicationStatement keeps its instructions in dosage, not in dosageInstruction. The type
    // has to come after the spread, or drug() would turn it back into a request.
    expect(firstRow({ ...drug(), resourceType: 'MedicationStatement', dosage }).frequency).toBe(
      'Up to twice daily, as needed',
    )
  })

  it('keeps every step of a taper', () => {
    const step = (value: number, duration: number) => ({
      doseAndRate: [{ doseQuantity: { value, unit: 'mg' } }],
      timing: { repeat: { frequency: 1, duration, durationUnit: 'wk' } },
    })
    // The first step fills the columns of the row, and each later one becomes a line of the notes
    // with its dose, frequency and length. The text of the last step follows its own line after a
    // dash, so "Then stop" can't be read as part of another step.
    expect(firstRow(drug(step(20, 1), step(10, 2), { ...step(5, 1), text: 'Then stop' }))).toMatchObject({
      dosage: '20 mg',
      duration: '1 week',
      notes: '10 mg, 1 time a day, 2 weeks\n5 mg, 1 time a day, 1 week — Then stop',
    })
  })
})

const component = (code: object, value: number, unit: string) => ({ code, valueQuantity: { value, unit } })
/**
 * One half of the pair is known by its code and the other by its text, so both ways of recognising
 * a component are needed to arrive at 120/80.
 */
const systolic = component(coded('8480-6'), 120, 'mmHg')
const diastolic = component({ text: 'Diastolic' }, 80, 'mmHg')
const leftEye = { text: 'Left eye' }

// A body site is added to a name that doesn't mention it yet. "Pain in the left eye" stays as it
// is, but "Cleft lip" still gets "(Left)": the letters of "left" inside "Cleft" are no mention, so
// the comparison has to go by whole words.
describe('readings and findings', () => {
  // The blood pressure comes out as 120/80 although the diastolic part is listed first; with one
  // half missing, the other keeps its label. Components beside a main value go to the notes, while
  // without one they become the value. A negative finding can be given as a code, a text or false,
  // and must read as absent in each form. Statuses are shown when they change the meaning: a
  // resolved problem says so, even if it was confirmed.
  it.each([
    [
      observation('vital-signs', 'Blood pressure', { component: [diastolic, systolic] }),
      'Blood pressure — Value: 120/80; Unit: mmHg',
    ],
    [
      observation('vital-signs', 'Blood pressure', { component: [diastolic] }),
      'Blood pressure — Value: Diastolic: 80 mmHg',
    ],
    [
      observation('vital-signs', 'SpO2', {
        valueQuantity: { value: 95, code: '%' },
        component: [component({ text: 'Oxygen flow' }, 2, 'L/min')],
      }),
      'SpO2 — Value: 95; Unit: %; Notes: Oxygen flow: 2 L/min',
    ],
    [
      observation('laboratory', 'Glucose', { valueQuantity: { value: 5.4, code: 'mmol/L' } }),
      'Glucose — Value: 5.4; Unit: mmol/L',
    ],
    [observation('laboratory', 'Cells', { valueInteger: 3 }), 'Cells — Value: 3'],
    [
      observation('laboratory', 'Culture', { valueString: 'No growth', status: 'preliminary' }),
      'Culture — Value: No growth; Remark: Preliminary',
    ],
    [
      observation('laboratory', 'Culture', {
        component: [
          { code: { text: 'Colistin' }, interpretation: [coded('S')] },
          { ...component({ text: 'Meropenem' }, 8, 'mg/L'), interpretation: [coded('R')] },
        ],
      }),
      'Culture — Value: Colistin: Susceptible, Meropenem: 8 mg/L (Resistant)',
    ],
    [observation('laboratory', 'Biopsy', { note: [{ text: 'Carcinoma' }] }), 'Biopsy — Value: Carcinoma'],
    [
      { resourceType: 'DiagnosticReport', contained: [observation('laboratory', 'Hb', { valueInteger: 5 })] },
      'Hb — Value: 5',
    ],
    [
      observation('vital-signs', 'Weight', { valueInteger: 70, effectiveInstant: '2019-12-20T12:00:00Z' }),
      'Weight — Value: 70; Notes: 20 Dec 2019',
    ],
    [
      observation('laboratory', 'Pus cells', {
        valueRange: { low: { value: 2 }, high: { value: 4, unit: '/hpf' } },
      }),
      'Pus cells — Value: 2-4; Unit: /hpf',
    ],
    [
      observation('laboratory', 'Widal', {
        valueRatio: { numerator: { value: 1 }, denominator: { value: 160 } },
      }),
      'Widal — Value: 1:160',
    ],
    [
      observation('laboratory', 'Glucose', {
        valueInteger: 6,
        referenceRange: [
          { type: { text: 'Normal' }, high: { value: 5.6 } },
          { type: { text: 'Target' }, high: { value: 7 } },
        ],
      }),
      'Glucose — Value: 6; Reference Range: Normal: < 5.6; Target: < 7',
    ],
    [
      observation('laboratory', 'Ampicillin', { interpretation: [coded('R')] }),
      'Ampicillin — Status: Resistant',
    ],
    [observation('exam', 'Rash', { valueCodeableConcept: { text: 'Absent' } }), 'Rash — Status: Absent'],
    [observation('exam', 'Rash', { valueBoolean: false }), 'Rash — Status: Absent'],
    [observation('exam', 'Pupils', { valueString: 'Unequal, R > L' }), 'Pupils — Status: Unequal, R > L'],
    [
      observation('exam', 'Heart', { interpretation: [coded('N')], valueString: 'S1 S2 heard' }),
      'Heart — Status: Normal; Detail: S1 S2 heard',
    ],
    [observation('exam', 'Cataract', { bodySite: leftEye }), 'Cataract (Left eye)'],
    [
      observation('vital-signs', 'Eye pressure', { bodySite: leftEye, valueQuantity: { value: 24 } }),
      'Eye pressure (Left eye) — Value: 24',
    ],
    [observation('symptom', 'Fever', { interpretation: [coded('NEG')] }), 'Fever (absent)'],
    [observation('symptom', 'Fever', { valueBoolean: false }), 'Fever (absent)'],
    [observation('symptom', 'Fever', { valueBoolean: true }), 'Fever'],
    [condition('encounter-diagnosis', 'Cataract', { bodySite: [leftEye] }), 'Cataract (Left eye)'],
    [
      condition('encounter-diagnosis', 'Pain in the left eye', { bodySite: [leftEye] }),
      'Pain in the left eye',
    ],
    [
      condition('encounter-diagnosis', 'Gout', {
        verificationStatus: coded('differential'),
        clinicalStatus: coded('active'),
        onsetAge: { value: 5, code: 'a' },
      }),
      'Gout — Status: Differential; Since: age 5 years',
    ],
    [
      condition('problem-list-item', 'Asthma', {
        verificationStatus: coded('confirmed'),
        clinicalStatus: coded('resolved'),
      }),
      'Asthma — Status: Resolved',
    ],
    [
      drug({ site: leftEye, sequence: 2 }, { text: 'First', sequence: 1 }),
      'Drug — Instructions: First\nLeft eye',
    ],
    [
      drug({ text: 'Two' }, { text: 'One', timing: { repeat: { boundsPeriod: { start: '2024-03-05' } } } }),
      'Drug — Instructions: Two\nfrom 05 Mar 2024 — One',
    ],
    [condition('encounter-diagnosis', 'Cleft lip', { bodySite: [{ text: 'Left' }] }), 'Cleft lip (Left)'],
    [request('108252007', 'X-ray', { bodySite: [{ text: 'Right knee' }] }), 'X-ray (Right knee)'],
    [{ ...drug(), resourceType: 'MedicationStatement', status: 'completed' }, 'Drug (completed)'],
    [{ resourceType: 'AllergyIntolerance', reaction: [{ substance: { text: 'Latex' } }] }, 'Latex'],
    [{ resourceType: 'Procedure', status: 'preparation', code: { text: 'Bypass' } }, 'Bypass (planned)'],
    [
      observation('vital-signs', 'Temp', { valueQuantity: { value: 37, unit: 'Cel', code: 'Cel' } }),
      'Temp — Value: 37; Unit: °C',
    ],
    [observation('exam', 'Murmur', { dataAbsentReason: { text: 'Not done' } }), 'Murmur — Status: Not done'],
    [
      observation('social-history', 'Smoking', { dataAbsentReason: { text: 'Not asked' } }),
      'Smoking — Status: Not asked',
    ],
    [
      observation('social-history', '', {
        code: { coding: [{ system: 'http://loinc.org', code: '72166-2', display: 'Tobacco' }] },
        valueString: 'Former smoker',
        effectiveDateTime: '2026-08-20',
      }),
      'Tobacco — Status: Former smoker; Note: As of 20 Aug 2026',
    ],
    [
      observation('social-history', '', {
        code: { ...coded('365981007'), text: 'Smoking' },
        valueString: 'Ex-smoker',
        effectiveDateTime: '2026-08-20',
      }),
      'Smoking — Status: Ex-smoker; Note: As of 20 Aug 2026',
    ],
    [request('3457005', 'Cardiology', { reasonCode: [{ text: 'Angina' }] }), 'Cardiology — Notes: Angina'],
    [
      { resourceType: 'FamilyMemberHistory', relationship: { text: 'Father' }, note: [{ text: 'Stroke' }] },
      'Stroke — Relation: Father',
    ],
    [{ ...drug(), category: [coded('inpatient')] }, 'Drug (in hospital)'],
    [{ ...drug(), status: 'completed', authoredOn: '2015-03-04' }, 'Drug (prescribed on 04 Mar 2015)'],
  ])('shows what was meant (%#): %s', (resource, line) => {
    // Skips the section name and any heading inside the section, such as the one above family
    // history. If no line starts with a dash, find gives undefined and the case fails.
    expect(textOf(resource).find((text) => text.startsWith('- '))).toBe(`- ${line}`)
  })

  it('says that a diagnosis is of the admission, or that a medicine was discontinued', () => {
    const ids = {
      'Admission diagnosis': 'Infarction',
      'Discharge diagnosis': 'Gastritis',
      Discontinued: 'Drug',
    }
    // The entries refer to urn:uuid addresses, but the resources only have an id. The last part of
    // the reference has to match that id for the titles to reach them.
    const section = Object.entries(ids).map(([title, id]) => ({
      title,
      entry: [{ reference: `urn:uuid:${id}` }],
    }))
    const diagnoses = ['Infarction', 'Gastritis'].map((id) => condition('encounter-diagnosis', id, { id }))
    // An admission diagnosis is marked as such, since it may differ from the final one. A
    // discharge diagnosis needs no mark. "Discontinued" is taken from the title alone, as the drug
    // itself has no status that says so.
    expect(textOf({ resourceType: 'Composition', section }, ...diagnoses, { ...drug(), id: 'Drug' })).toEqual(
      [
        'Diagnosis',
        '- Infarction (Admission diagnosis)',
        '- Gastritis',
        'Medications',
        '- Drug (Discontinued)',
      ],
    )
  })

  it.each(['urn:uuid:c1', 'https://clinic.test/fhir/Condition/c1'])(
    'finds the section of a condition without an id, by its address %s',
    (fullUrl) => {
      // The condition has no usable category either. If its address were not matched with this
      // reference, it would have no section at all.
      const section = [{ code: coded('422843007'), entry: [{ reference: fullUrl }] }]
      const entry = [
        { resource: { resourceType: 'Composition', section } },
        { fullUrl, resource: condition('', 'Cough') },
      ]
      expect(fhirBundleToSections({ entry }).sections.flatMap(sectionPlainText)).toEqual(['- Cough'])
    },
  )

  it('shows a refuted symptom as absent', () => {
    const section = [{ code: coded('422843007'), entry: [{ reference: 'urn:uuid:c1' }] }]
    // In a list of symptoms a refuted one is worth showing, as something the patient does not
    // have. Leaving out "(absent)" would turn the statement around.
    const fever = condition('', 'Fever', { id: 'c1', verificationStatus: coded('refuted') })
    expect(textOf({ resourceType: 'Composition', section }, fever)).toEqual(['Symptoms', '- Fever (absent)'])
  })
})

describe('dates', () => {
  // A time is shown by the local day: 02:00 UTC is still the evening of 4 March in New York.
  // Midnight UTC is taken for a date without a time and stays 5 March. Partial dates keep their
  // precision, and text that is no date, or a day that doesn't exist such as 30 February, is shown
  // as written and not rolled over into March.
  it.each([
    ['2024-03-05', '05 Mar 2024'],
    ['2024-03-05T12:00:00', '05 Mar 2024'],
    ['2024-03-05T02:00:00Z', '04 Mar 2024'],
    ['2024-03-05T00:00:00Z', '05 Mar 2024'],
    ['2024-03', 'Mar 2024'],
    ['2019', '2019'],
    ['Day 5', 'Day 5'],
    ['2024-02-30', '2024-02-30'],
  ])('shows %s in New York as %s', (onsetDateTime, since) => {
    vi.stubEnv('TZ', 'America/New_York')
    // Registered before the expectation, so the zone is restored even if that fails and can't leak
    // into the tests that follow.
    onTestFinished(() => void vi.unstubAllEnvs())
    expect(firstRow(condition('problem-list-item', 'Asthma', { onsetDateTime })).since).toBe(since)
  })

  // The interval counts calendar days from the date of the composition, which is 22:00 on 1 March.
  // Ten hours later, at 08:00 on the next day, is "1 day", while 23:30 on the same evening gives
  // nothing. A description takes the place of the count, unless it only repeats the date.
  it.each([
    [{ start: '2024-03-08' }, '7 days'],
    [{ start: '2024-03-08', appointmentType: coded('185389009') }, '7 days'],
    [{ start: '2024-03-02T08:00:00' }, '1 day'],
    [{ start: '2024-03-01T23:30:00' }, ''],
    [{ start: '2024-03-08', description: '2024-03-08' }, '7 days'],
    [{ requestedPeriod: [{ start: '2024-03-08' }], description: 'A week' }, 'A week'],
  ])('gives the follow-up %j the interval "%s"', (appointment, interval) => {
    // The first appointment lies in 2025, so the expected interval also shows that the last one
    // listed is used, and not the latest by date.
    const { sections } = convert(
      { resourceType: 'Composition', date: '2024-03-01T22:00:00' },
      { resourceType: 'Appointment', start: '2025-01-01' },
      { resourceType: 'Appointment', ...appointment },
    )
    // The array must match in length too, so both appointments have to end up in one section. It
    // has number 13 although nothing comes before it.
    expect(sections).toMatchObject([{ order: 13, payload: { interval } }])
  })
})

describe('classification', () => {
  it('lets the composition outrank a condition’s category', () => {
    // The same condition is converted twice. Its own category puts it under the medical history,
    // and only the reference from the composition moves it to the diagnosis.
    const asthma = condition('problem-list-item', 'Asthma', { id: 'c1' })
    const section = [{ code: coded('282291009'), entry: [{ reference: 'Condition/c1' }] }]
    expect(textOf(asthma)[0]).toBe('Medical History')
    expect(textOf({ resourceType: 'Composition', section }, asthma)[0]).toBe('Diagnosis')
  })

  it('prefers the maker’s name of a concept, and takes its codes', () => {
    // The maker's coding comes second, so taking the first display would give "Pyrexia". The codes
    // of both systems are kept, each in its own column.
    const coding = [
      { system: 'http://snomed.info/sct', code: '1', display: 'Pyrexia' },
      { system: `https://mdb.${settings.makerDomain}`, code: 'm1', display: 'Fever' },
    ]
    expect(firstRow(condition('encounter-diagnosis', '', { code: { coding } }))).toMatchObject({
      diagnosis: 'Fever',
      diagnosis_id: 'm1',
      snomed_code: '1',
    })
  })

  it('shows the text that says more than its code, without the code', () => {
    const coding = [{ system: 'http://snomed.info/sct', code: '1', display: 'Fracture of femur' }]
    // A code is kept only if its display is what gets shown. "Broken left femur" says more than
    // the display, so a code beside it would claim a match that isn't there; a leading question
    // mark expresses doubt and counts as more too. "# femur" adds no word to the display, and a
    // text of nothing but question marks has none, so there the display and its code are used.
    for (const [text, diagnosis, snomed_code] of [
      ['Broken left femur', 'Broken left femur', ''],
      ['# femur', 'Fracture of femur', '1'],
      ['PPBS', 'PPBS', ''],
      ['? Fracture of femur', '? Fracture of femur', ''],
      ['????? ??', 'Fracture of femur', '1'],
    ])
      expect(firstRow(condition('encounter-diagnosis', '', { code: { coding, text } }))).toMatchObject({
        diagnosis,
        snomed_code,
      })
  })

  it('keeps the strength of a medicine that only its code names', () => {
    const code = { coding: [{ display: 'Metformin 500 mg tablet' }], text: 'Tab Metformin' }
    const contained = [{ resourceType: 'Medication', id: 'm', code }]
    // The same concept is given once directly and once through a contained resource. Both ways
    // must add the fuller name in brackets, since "Tab Metformin" alone doesn't tell how strong it
    // is.
    for (const medicine of [
      { medicationCodeableConcept: code },
      { contained, medicationReference: { reference: '#m' } },
    ])
      expect(firstRow({ resourceType: 'MedicationRequest', ...medicine }).drug_name).toBe(
        'Tab Metformin (Metformin 500 mg tablet)',
      )
  })

  it('never shows a refuted diagnosis as active', () => {
    // The two statuses contradict each other on purpose. Verification has to win, and each table
    // says it in its own words: "Refuted" for a diagnosis and "no" in the medical history.
    const statuses = { verificationStatus: coded('refuted'), clinicalStatus: { text: 'active' } }
    expect(firstRow(condition('encounter-diagnosis', 'Gout', statuses)).status).toBe('Refuted')
    expect(firstRow(condition('problem-list-item', 'Gout', statuses)).status).toBe('no')
  })

  // A completed prescription is still shown as a plain item with its code. The other statuses mark
  // the name and empty the code, so that nothing can pick up the order by its code as if it were
  // in force.
  it.each([
    [{ ...drug(), status: 'completed' }, 'Item', 'm1'],
    [{ ...drug(), status: 'stopped' }, 'Item (stopped)', ''],
    [{ ...drug(), status: 'on-hold' }, 'Item (on hold)', ''],
    [{ resourceType: 'MedicationStatement', status: 'not-taken' }, 'Item (not taken)', ''],
    [request('108252007', '', { status: 'revoked' }), 'Item (cancelled)', ''],
    [request('387713003', '', { status: 'revoked' }), 'Item (cancelled)', ''],
    [request('3457005', '', { status: 'revoked' }), 'Item (cancelled)', ''],
  ])('marks an order that is not in force, and drops its codes (%#)', (order, name, nalvo_code) => {
    const code = { coding: [{ system: `https://mdb.${settings.makerDomain}`, code: 'm1', display: 'Item' }] }
    // The concept is set under both names, because a drug is named by medicationCodeableConcept
    // and a service request by code. One loop body can then serve both types.
    const resource = { ...order, code, medicationCodeableConcept: code }
    expect(textOf(resource)[1]).toBe(`- ${name}`)
    // Searches all values of the row, so the check doesn't depend on which column holds the code.
    // A missing code becomes empty text, to compare with the table above.
    expect(Object.values(firstRow(resource)).find((value) => value === 'm1') ?? '').toBe(nalvo_code)
  })

  it('lists planned procedures under an admission, and a referral with its specialty', () => {
    // The flag is what lets the admission list the procedures of the record. Without it they would
    // appear in their own section only.
    const extension = [
      { url: `${settings.fhirExtensionBase}/planned_procedures`, valueBoolean: true },
      { url: `${settings.fhirExtensionBase}/ipd_notes`, valueString: 'Fasting' },
    ]
    // The slice removes the name and the single line of the section before the referral, where the
    // biopsy is listed as well. The request and the encounter both speak of an admission and are
    // merged into one, with the notes of the encounter first although it comes second in the
    // bundle.
    expect(
      textOf(
        { resourceType: 'ServiceRequest', code: coded('32485007'), note: [{ text: 'Ward 2' }] },
        { resourceType: 'Encounter', class: { code: 'IMP' }, extension },
        request('387713003', 'Biopsy'),
        { resourceType: 'PractitionerRole', id: 'r', specialty: [{ text: 'Surgery' }] },
        request('3457005', '', { performer: [{ reference: 'PractitionerRole/r', display: 'Dr. Sample' }] }),
      ).slice(2),
    ).toEqual([
      'Referral',
      '- Dr. Sample — Speciality: Surgery',
      'IP Admission',
      'Admission advised: Yes',
      'Recommended procedures: Biopsy',
      'Notes: Fasting\nWard 2',
    ])
  })

  it('dates an export without a letter by its latest visit', () => {
    // The latest visit stands in the middle, so neither the first nor the last entry would give
    // the right date.
    const visits = ['2009-03-01', '2024-03-01', '2012-03-01'].map((start) => ({
      resourceType: 'Encounter',
      period: { start },
    }))
    expect(convert(...visits).header.date).toBe('2024-03-01')
  })

  it('names every follow-up', () => {
    const visit = (start: string, description: string) => ({
      resourceType: 'Appointment',
      start,
      description,
    })
    // The last visit fills the section, with its description in place of an interval. The earlier
    // one is kept as a line of the notes, so no appointment is lost.
    expect(textOf(visit('2026-12-27', 'Stitches out'), visit('2027-01-20', 'Cardiology'))).toEqual([
      'Follow-up',
      'Follow-up date: 20 Jan 2027 (Cardiology)',
      'Notes: Also 27 Dec 2026, Stitches out',
    ])
  })

  it('does not take the stay of a discharge summary for an advised admission', () => {
    // An inpatient encounter without an end counts as advice to admit. An end date or a discharge
    // disposition shows that the stay is over, and then there must be no section.
    const stay = { resourceType: 'Encounter', class: { code: 'IMP' } }
    expect(textOf({ ...stay, period: { start: '2026-12-14' } })).toEqual([
      'IP Admission',
      'Admission advised: Yes',
    ])
    expect(textOf({ ...stay, period: { start: '2026-12-14', end: '2026-12-20' } })).toEqual([])
    expect(textOf({ ...stay, hospitalization: { dischargeDisposition: { text: 'Home' } } })).toEqual([])
  })

  // Each case is a single resource that must leave no section and exactly one reason. A name of
  // blanks counts as none, and a laboratory test without a value is no result. The type
  // "constructor" is there because plain objects inherit a property of that name, so a careless
  // lookup by type would find something.
  it.each([
    [{ ...drug(), status: 'entered-in-error' }, 'MedicationRequest was entered in error'],
    [{ ...drug(), doNotPerform: true }, 'MedicationRequest is marked do-not-perform'],
    [
      condition('encounter-diagnosis', 'Gout', { verificationStatus: coded('entered-in-error') }),
      'Condition was entered in error',
    ],
    [
      { resourceType: 'Appointment', start: '2025-01-01', status: 'cancelled' },
      'Appointment has the status "cancelled"',
    ],
    [
      { resourceType: 'Observation', code: { text: 'Potassium' }, valueInteger: 7, status: 'cancelled' },
      'Observation has the status "cancelled"',
    ],
    [
      { resourceType: 'Procedure', code: { text: 'Biopsy' }, status: 'not-done' },
      'Procedure has the status "not-done"',
    ],
    [request('32485007', '', { status: 'revoked' }), 'ServiceRequest has the status "revoked"'],
    [condition('encounter-diagnosis', ' '), 'Condition has no display name'],
    [observation('laboratory', 'Sodium'), 'Observation "laboratory" has no value to show as a lab result'],
    [observation('imaging', 'X-ray'), 'Observation category "imaging" is not mapped'],
    [{ resourceType: 'ServiceRequest' }, 'ServiceRequest has no category'],
    [{ resourceType: 'CarePlan' }, 'CarePlan has no recognised category or intent (none)'],
    [
      { resourceType: 'Appointment', appointmentType: coded('ROUTINE') },
      'Appointment type "ROUTINE" is not a follow-up',
    ],
    [{ resourceType: 'constructor' }, 'resource type "constructor" is not mapped'],
  ])('skips a resource and says why (%#)', (resource, reason) => {
    expect(convert(resource)).toMatchObject({ sections: [], diagnostics: [{ reason }] })
  })

  it('names what it has no section for, unless that was withdrawn', () => {
    const vaccination = { resourceType: 'Immunization', vaccineCode: { text: 'Influenza vaccine' } }
    // Entered in error means that it was never true, so it is missing from the names expected
    // below. The same goes for the vaccination that was not done.
    const withdrawn = condition('', 'Gout', { verificationStatus: coded('entered-in-error') })
    const refused = { ...vaccination, vaccineCode: { text: 'Tetanus toxoid' }, status: 'not-done' }
    const given = { resourceType: 'MedicationAdministration', medicationReference: { display: 'Heparin' } }
    const implant = { resourceType: 'Device', type: { text: 'Pacemaker' } }
    // A drug that must not be given is named with "Do not:" in front. The bare name would read
    // like a prescription.
    const forbidden = { ...drug(), doNotPerform: true }
    const others = [condition('', 'Asthma'), withdrawn, given, implant, forbidden]
    expect(convert(vaccination, refused, ...others).notShown).toEqual([
      'Influenza vaccine',
      'Asthma',
      'Heparin',
      'Pacemaker',
      'Do not: Drug',
    ])
  })

  it('survives malformed input', () => {
    // None of these yields a single resource. The result still has its usual shape with an empty
    // date, so a caller needs no special case.
    for (const bundle of [null, 7, { entry: 'x' }, { entry: [null, { resource: 3 }] }])
      expect(fhirBundleToSections(bundle)).toMatchObject({ header: { date: null }, sections: [] })
    // The damage is spread over the section list, the author, the note and the components. The
    // finding beside it is sound and has to survive.
    const composition = { resourceType: 'Composition', section: [null, 1], author: [{ reference: 5 }] }
    expect(textOf(composition, observation('exam', 'Rash', { note: 'x', component: [null] }))).toEqual([
      'Examination Findings',
      '- Rash',
    ])
  })
})

describe('free-form sections', () => {
  it('makes a table of pipe-separated lines, and keeps a column named like a code', () => {
    // There is no Markdown delimiter row below the labels, and still the lines have to become a
    // table. The third label is empty and is named by its position, "Column 3". The column called
    // "ICD10 code" would get the key of a hidden code, so its presence in the text shows that
    // another key was chosen. The line break inside the last cell turns into a space.
    const valueString = 'Problem | ICD10 code | | Note\nAsthma | J45 | a | b<br>c'
    // The pulse creates the standard Vitals section, which takes the key "vitals" first. The
    // survey with the same title therefore gets "vitals_2".
    const resources = [observation('vital-signs', 'Pulse'), observation('survey', 'Vitals', { valueString })]
    expect(convert(...resources).sections[1]).toMatchObject({ key: 'vitals_2', kind: 'TABLE' })
    expect(textOf(...resources).at(-1)).toBe('- Asthma — ICD10 code: J45; Column 3: a; Note: b c')
  })

  it('shows the score of a questionnaire, and the sections of a letter that can only be read as text', () => {
    // "Stay" has no text of its own and only its inner section is shown. The text of "Score" is
    // left out because the observation it refers to is shown itself, or the 21 would appear twice.
    const section = [
      { title: 'Stay', section: [{ title: 'Course', text: { div: '<div>Bled on heparin</div>' } }] },
      { title: 'Score', text: { div: 'PHQ-9: 21' }, entry: [{ reference: 'urn:uuid:o1' }] },
      { title: 'Diagnosis', text: { div: 'Gout' }, entry: [{ reference: 'Condition/c1' }] },
      { title: 'Scan', text: { div: 'Clear lungs' }, entry: [{ reference: 'DocumentReference/d1' }] },
    ]
    const score = observation('survey', 'PHQ-9', { id: 'o1', valueInteger: 21 })
    // The document is in the bundle but has nothing to display, so the text of the section that
    // refers to it is the only way to read the scan.
    const scan = { resourceType: 'DocumentReference', id: 'd1' }
    expect(textOf({ resourceType: 'Composition', section }, score, scan)).toEqual([
      'Course',
      'Bled on heparin',
      'Scan',
      'Clear lungs',
      'PHQ-9',
      '21',
    ])
  })

  it('lists the activities and notes of a care plan', () => {
    // The completed X-ray is no longer advice and is left out, while the forbidden activity stays
    // with "Do not:" in front.
    const details = [
      { description: 'Walk daily' },
      { description: 'Bathe', doNotPerform: true },
      { description: 'Chest X-ray', status: 'completed' },
    ]
    const activity = details.map((detail) => ({ detail }))
    // The first note repeats the description and must appear once. The second is new and comes
    // after the activities.
    const note = [{ text: 'Low salt diet' }, { text: 'Lift nothing heavy' }]
    expect(
      textOf({ resourceType: 'CarePlan', intent: 'plan', description: 'Low salt diet', activity, note }),
    ).toEqual(['Advice', '- Low salt diet', '- Walk daily', '- Do not: Bathe', '- Lift nothing heavy'])
    // This plan has nothing but its narrative, which is then used as the advice, without its
    // markup.
    const text = { div: '<div>Stop lisinopril</div>' }
    expect(textOf({ resourceType: 'CarePlan', intent: 'plan', text })).toEqual([
      'Advice',
      '- Stop lisinopril',
    ])
  })

  it('files custom sections with a known title under the standard ones', () => {
    // A title is matched without regard to its punctuation, so "Chief-Complaints:" reaches the
    // symptoms. The notes may be JSON or look like Python, with single quotes, None, and even an
    // apostrophe inside a quoted name. "Plan" is no standard title: it keeps its own section
    // behind the standard ones, although it was given first, and plain text such as "Rest" becomes
    // a name without a value.
    expect(
      textOf(
        customSection('Plan', 'Rest', '{"name": "Steps", "value": 8000}'),
        customSection('Chief-Complaints:', "{'name': 'Fever', 'value': '3 days'}"),
        customSection('Family History', "{'name': 'Crohn's disease', 'value': None}"),
      ),
    ).toEqual([
      'Symptoms',
      '- Fever: 3 days',
      'Medical History',
      'Family history:',
      "- Crohn's disease",
      'Plan',
      'Rest: —',
      'Steps: 8000',
    ])
  })
})
