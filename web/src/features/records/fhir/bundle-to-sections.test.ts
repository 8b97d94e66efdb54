import { samplePrescription } from '@services/sample/records/prescription.ts'
import { describe, expect, it } from 'vitest'
import { settings } from '@/core/settings'
import { fhirBundleToSections, sectionPlainText, type TablePayload } from '.'

const convert = (...resources: object[]) =>
  fhirBundleToSections({ entry: resources.map((resource) => ({ resource })) })
const textOf = (...resources: object[]) =>
  convert(...resources).sections.flatMap((section) => [section.display_name, ...sectionPlainText(section)])
const firstRow = (...resources: object[]) =>
  (convert(...resources).sections[0]!.payload as TablePayload).rows[0]!

const coded = (code: string) => ({ coding: [{ code }] })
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
const drug = (...dosageInstruction: object[]) => ({
  resourceType: 'MedicationRequest',
  medicationCodeableConcept: { text: 'Drug' },
  dosageInstruction,
})
const customSection = (title: string, ...notes: string[]) => ({
  resourceType: 'CarePlan',
  category: [{ text: 'custom_section' }],
  title,
  note: notes.map((text) => ({ text })),
})

it('reads a whole prescription and leaves the bundle unchanged', () => {
  const bundle = samplePrescription(new Date('2024-03-15T12:00:00'))
  const before = structuredClone(bundle)
  const { header, sections, diagnostics } = fhirBundleToSections(bundle)
  expect(bundle).toEqual(before)
  expect(diagnostics).toEqual([])
  expect(header).toMatchObject({ prescriptionId: 'sample-rx-1', doctorName: 'Dr. Asha Sample', pdfUrl: null })
  expect(sections.map(({ order, key }) => `${order} ${key}`).slice(-6)).toEqual([
    '12 clinical_notes',
    '13 follow_up',
    '14 referral',
    '16 home_readings',
    '17 counselling',
    '18 targets',
  ])
  expect(sections.flatMap(sectionPlainText)).toEqual(
    expect.arrayContaining([
      '- Headache (Mild) — Since: 01 Mar 2024 | Note: In the morning, at the back of the head',
      '- Blood pressure — Value: 148/92; Unit: mmHg',
      '- Ankle oedema — Status: Absent',
      '- Essential hypertension — Status: Confirmed; Severity: Mild',
      '- Prediabetes — Status: Yes; Since: 2022',
      'Drug allergies:',
      '- Amoxicillin — Status: Yes; Reaction: Rash (mild); Criticality: Low',
      '- Myocardial infarction — Since: 58 years; Relation: Father',
      '- Creatinine — Test On: 12 Apr 2024',
      '- Troponin I — Value: <0.01; Unit: ng/mL; Reference Range: < 0.04; Status: Normal; Date: 13 Mar 2024',
      'Follow-up date: 14 Apr 2024 (30 days)',
      '- Monday — Morning: 146/90; Evening: 138/86',
      'Blood pressure: Under 130/80',
    ]),
  )
})

describe('dosage', () => {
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
  ])('reads %j as "%s"', (repeat, frequency) => {
    expect(firstRow(drug({ timing: { repeat } })).frequency).toBe(frequency)
  })

  it.each([
    [{ asNeededBoolean: true }, 'As needed'],
    [{ asNeededBoolean: true, timing: { repeat: { frequency: 4 } } }, '4 times a day, as needed'],
    [{ asNeededBoolean: false, timing: { repeat: { frequency: 4 } } }, '4 times a day'],
    [
      { asNeededCodeableConcept: { text: 'Pain' }, additionalInstruction: [{ text: '1-0-1' }] },
      '1-0-1, as needed (Pain)',
    ],
    [{ asNeededBoolean: true, additionalInstruction: [{ text: 'SOS' }] }, 'SOS'],
  ])('distinguishes an as-needed drug from a regular one (%#)', (dosage, frequency) => {
    expect(firstRow(drug(dosage)).frequency).toBe(frequency)
  })

  it('keeps the written frequency of a current drug that is taken as needed', () => {
    const dosage = [{ text: 'Up to twice daily', asNeededBoolean: true }]
    expect(firstRow({ ...drug(), resourceType: 'MedicationStatement', dosage }).frequency).toBe(
      'Up to twice daily, as needed',
    )
  })

  it('keeps every step of a taper', () => {
    const step = (value: number, duration: number) => ({
      doseAndRate: [{ doseQuantity: { value, unit: 'mg' } }],
      timing: { repeat: { frequency: 1, duration, durationUnit: 'wk' } },
    })
    expect(firstRow(drug(step(20, 1), step(10, 2), { ...step(5, 1), text: 'Then stop' }))).toMatchObject({
      dosage: '20 mg',
      duration: '1 week',
      notes: '10 mg, 1 time a day, 2 weeks\n5 mg, 1 time a day, 1 week — Then stop',
    })
  })
})

describe('dates', () => {
  it.each([
    ['2024-03-05', '05 Mar 2024'],
    ['2024-03-05T12:00:00', '05 Mar 2024'],
    ['2024-03', 'Mar 2024'],
    ['2019', '2019'],
    ['Day 5', 'Day 5'],
    ['2024-02-30', '2024-02-30'],
  ])('shows %s as %s', (onsetDateTime, since) => {
    expect(firstRow(condition('problem-list-item', 'Asthma', { onsetDateTime })).since).toBe(since)
  })

  it.each([
    [{ start: '2024-03-08' }, '7 days'],
    [{ start: '2024-03-02T08:00:00' }, '1 day'],
    [{ start: '2024-03-01T23:30:00' }, ''],
    [{ start: '2024-03-08', description: '2024-03-08' }, '7 days'],
    [{ requestedPeriod: [{ start: '2024-03-08' }], description: 'A week' }, 'A week'],
  ])('gives the follow-up %j the interval "%s"', (appointment, interval) => {
    const { sections } = convert(
      { resourceType: 'Composition', date: '2024-03-01T22:00:00' },
      { resourceType: 'Appointment', start: '2025-01-01' },
      { resourceType: 'Appointment', ...appointment },
    )
    expect(sections).toMatchObject([{ order: 13, payload: { interval } }])
  })
})

describe('classification', () => {
  it('lets the composition outrank a condition’s category', () => {
    const asthma = condition('problem-list-item', 'Asthma', { id: 'c1' })
    const section = [{ code: coded('282291009'), entry: [{ reference: 'Condition/c1' }] }]
    expect(textOf(asthma)[0]).toBe('Medical History')
    expect(textOf({ resourceType: 'Composition', section }, asthma)[0]).toBe('Diagnosis')
  })

  it('prefers the maker’s name of a concept, and takes its codes', () => {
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

  it('never shows a refuted diagnosis as active', () => {
    const statuses = { verificationStatus: coded('refuted'), clinicalStatus: { text: 'active' } }
    expect(firstRow(condition('encounter-diagnosis', 'Gout', statuses)).status).toBe('Refuted')
    expect(firstRow(condition('problem-list-item', 'Gout', statuses)).status).toBe('no')
  })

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
    const resource = { ...order, code, medicationCodeableConcept: code }
    expect(textOf(resource)[1]).toBe(`- ${name}`)
    expect(Object.values(firstRow(resource)).find((value) => value === 'm1') ?? '').toBe(nalvo_code)
  })

  it('lists planned procedures under an admission, and a referral with its specialty', () => {
    const extension = [
      { url: `${settings.fhirExtensionBase}/planned_procedures`, valueBoolean: true },
      { url: `${settings.fhirExtensionBase}/ipd_notes`, valueString: 'Fasting' },
    ]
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

  it('survives malformed input', () => {
    for (const bundle of [null, 7, { entry: 'x' }, { entry: [null, { resource: 3 }] }])
      expect(fhirBundleToSections(bundle)).toMatchObject({ header: { date: null }, sections: [] })
    const composition = { resourceType: 'Composition', section: [null, 1], author: [{ reference: 5 }] }
    expect(textOf(composition, observation('exam', 'Rash', { note: 'x', component: [null] }))).toEqual([
      'Examination Findings',
      '- Rash',
    ])
  })
})

describe('free-form sections', () => {
  it('makes a table of pipe-separated lines, and keeps a column named like a code', () => {
    const valueString = 'Problem | ICD10 code | | Note\nAsthma | J45 | a | b<br>c'
    const resources = [observation('vital-signs', 'Pulse'), observation('survey', 'Vitals', { valueString })]
    expect(convert(...resources).sections[1]).toMatchObject({ key: 'vitals_2', kind: 'TABLE' })
    expect(textOf(...resources).at(-1)).toBe('- Asthma — ICD10 code: J45; Column 3: a; Note: b c')
  })

  it('files custom sections with a known title under the standard ones', () => {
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
