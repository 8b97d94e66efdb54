// The sample patients' medical records. Ravi has one of every kind, Meera two, John none.
import { sampleDoctor, samplePatients } from '../people.ts'
import { htmlFile, pdfFile, photoFile, type SampleFile } from './files.ts'
import { flagOf, meerasReadings, rangeText, ravisLabReports, type SampleReading } from './labs.ts'
import { samplePrescription } from './prescription.ts'
import { publishedNote } from './published-note.ts'

export interface SampleRecord {
  id: string
  workspaceId: string
  patientId: string
  type: string
  title?: string
  source?: string
  /** Epoch seconds. */
  date?: number
  tags: string[]
  /**
   * Ids of SampleCase entries; a record may belong to none.
   */
  cases: string[]
  files: SampleFile[]
  /**
   * Set for lab reports only, from the same readings that are printed in the PDF.
   */
  readings?: SampleReading[]
  /**
   * The structured FHIR form of a prescription, next to its PDF.
   */
  bundle?: object
}

export interface SampleCase {
  id: string
  workspaceId: string
  patientId: string
  display_name: string
  type?: string
  occurred_at?: number
}

/** Ravi's records and care contexts that tests refer to by name. */
export const sampleRecordIds = {
  prescription: 'sample-prescription',
  labReport: 'sample-lab-report-1',
  dischargeSummary: 'sample-discharge-summary',
  photos: 'sample-ecg-photos',
  letter: 'sample-letter',
  publishedNote: publishedNote.id,
  reviewCase: 'sample-case-review',
  admissionCase: 'sample-case-admission',
}

/** The clinic's own names of the record types. */
export const sampleDocumentTypes = [
  { id: 'NALVOPRESCRIPTION', display_name: 'Clinic Prescription' },
  { id: 'ps', display_name: 'Prescription' },
  { id: 'lr', display_name: 'Lab Report' },
  { id: 'dc', display_name: 'Discharge Summary' },
  { id: 'sc', display_name: 'Scan' },
  { id: 'vc', display_name: 'Vaccine Certificate' },
  { id: 'iv', display_name: 'Invoice', archive: true },
  { id: 'op', display_name: 'Other' },
]

const { ravi, meera } = samplePatients
const { workspaceId } = sampleDoctor
const ids = sampleRecordIds
/**
 * Reads the clock on each call, so the sample data keeps its age however long the server runs.
 */
const secondsAgo = (days: number) => Math.floor(Date.now() / 1000) - days * 86_400

/**
 * Fills in Ravi as the patient and empty lists. `fields` is spread last so that it can override
 * any default, which is how Meera's records replace `patientId`; moving the spread up would give
 * them to Ravi.
 */
const record = (id: string, type: string, daysAgo: number, fields: Partial<SampleRecord>): SampleRecord => ({
  id,
  workspaceId,
  patientId: ravi.oid,
  type,
  date: secondsAgo(daysAgo),
  tags: [],
  cases: [],
  files: [],
  ...fields,
})

/**
 * Feeds one list of readings to both the data and the PDF, so the two can't disagree. A line reads
 * 'Haemoglobin: 13.8 g/dL   13 - 17   Normal'. For a text value such as 'Trace', which has no
 * range here, the range and flag are left blank.
 */
const labReport = (name: string, readings: SampleReading[]) => ({
  title: 'Blood tests',
  readings,
  files: [
    pdfFile([
      [
        'Sample Laboratory',
        `Patient: ${name}`,
        '',
        ...readings.map(
          (one) => `${one.name}: ${one.value} ${one.unit}   ${rangeText(one)}   ${flagOf(one)}`,
        ),
      ],
    ]),
  ],
})

/**
 * Four inner lists make a PDF of four pages, each with its own heading.
 */
const dischargeSummary = [
  ['Sample Hospital: discharge summary', `Patient: ${ravi.name}`, 'Diagnosis: acute appendicitis'],
  ['Operation', 'Laparoscopic appendectomy under general anaesthesia.', 'No complications.'],
  ['Course in hospital', 'Eating and walking on the first day.', 'No fever. Wounds clean and dry.'],
  ['At discharge', 'Paracetamol 650 mg up to three times a day for three days.', 'Review in one week.'],
]

/**
 * Only the body: htmlFile adds the title, the heading and the table borders around it.
 */
const letter =
  `<p>Dear Dr. Sample,</p><p>I saw ${ravi.name} for his <b>blood pressure</b>. The heart sounds are normal.</p>` +
  '<table><tr><th>Test</th><th>Result</th></tr><tr><td>ECG</td><td>Sinus rhythm, 74/min</td></tr>' +
  '<tr><td>Echocardiogram</td><td>Ejection fraction 60 %</td></tr></table>' +
  '<ul><li>Continue amlodipine 5 mg</li><li>Review in one year</li></ul><p>Sample Heart Clinic</p>'

/**
 * A function and not a constant, so dates and files are made afresh on each call. The ages tell
 * one story: the prescription shares day 10 with the blood pressure review, and the third lab
 * report shares day 375 with the admission, whose discharge summary follows four days later. That
 * is why lab reports 0 and 2 get a case and the others an empty list. The first lab report's
 * generated id must stay equal to `ids.labReport`. The three ECG files have 6, 7 and 8 beats, so
 * they look different. The list is not sorted by date.
 */
export const sampleRecords = (): SampleRecord[] => [
  record(ids.prescription, 'NALVOPRESCRIPTION', 10, {
    cases: [ids.reviewCase],
    bundle: samplePrescription(new Date(secondsAgo(10) * 1000)),
    files: [
      pdfFile([['Sample Clinic: prescription', `Patient: ${ravi.name}`, 'Amlodipine 5 mg, once a day']]),
    ],
  }),
  ...ravisLabReports.map(({ daysAgo, readings }, index) =>
    record(`sample-lab-report-${index + 1}`, 'lr', daysAgo, {
      ...labReport(ravi.name, readings),
      cases: { 0: [ids.reviewCase], 2: [ids.admissionCase] }[index] ?? [],
    }),
  ),
  record(ids.photos, 'sc', 33, {
    title: 'ECG',
    tags: ['cardiology'],
    files: ['I', 'II', 'III'].map((lead, index) => photoFile(`Sample ECG, lead ${lead}`, 6 + index)),
  }),
  record(ids.letter, 'op', 30, {
    title: 'Letter from the cardiologist',
    tags: ['cardiology'],
    files: [htmlFile('Cardiology opinion', letter)],
  }),
  record(ids.publishedNote, 'NALVOPRESCRIPTION', publishedNote.daysAgo, {
    source: 'scribe',
    tags: ['scribe'],
    files: [pdfFile([['Clinical Notes', `Patient: ${ravi.name}`, 'Low back pain for four days']])],
  }),
  record(ids.dischargeSummary, 'dc', 371, {
    title: 'Discharge summary, appendectomy',
    cases: [ids.admissionCase],
    files: [pdfFile(dischargeSummary)],
  }),
  record('sample-meera-lab-report', 'lr', 5, {
    patientId: meera.oid,
    ...labReport(meera.name, meerasReadings),
  }),
  record('sample-meera-vaccination', 'vc', 400, {
    patientId: meera.oid,
    files: [pdfFile([['Vaccine certificate', `Patient: ${meera.name}`, 'Tetanus and diphtheria booster']])],
  }),
]

/**
 * The last step gives every case to Ravi in the sample clinic. No record names
 * 'sample-case-empty', so it stands for a case without documents. The other two ids come from
 * `ids`, which the records use as well, so both sides stay linked.
 */
export const sampleCases = (): SampleCase[] =>
  [
    { id: ids.reviewCase, display_name: 'Blood pressure review', type: 'OP', occurred_at: secondsAgo(10) },
    { id: ids.admissionCase, display_name: 'Appendectomy', type: 'IP', occurred_at: secondsAgo(375) },
    {
      id: 'sample-case-empty',
      display_name: 'Night call, chest pain',
      type: 'EM',
      occurred_at: secondsAgo(120),
    },
  ].map((one) => ({ ...one, workspaceId, patientId: ravi.oid }))
