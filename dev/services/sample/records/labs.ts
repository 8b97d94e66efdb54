// Ravi's blood tests over three years, and one of Meera's. The ids are those of the sample medical database.

export interface SampleReading {
  /** Absent for a reading that the medical database doesn't know; such a reading has no trend. */
  id?: string
  name: string
  value: number | string
  unit: string
  /**
   * A missing bound leaves that side of the range open.
   */
  low?: number
  high?: number
}

/**
 * A test over time: the single value is replaced by a list with one position per report.
 */
type Test = Omit<SampleReading, 'value'> & { values: (number | string | null)[] }

/** One value for each report, the newest first; null where it was not measured. */
const ravisTests: Test[] = [
  test('Haemoglobin', 'g/dL', [13, 17], [13.8, 13.1, 12.4, 13.5, 14.1]),
  test('White cell count', '/µL', [4000, 11_000], [7600, 8200, 12_400, 6900, null]),
  test('Platelet count', '10³/µL', [150, 410], [262, 248, 301, 255, null]),
  test('Fasting blood sugar', 'mg/dL', [70, 100], [112, 118, 126, 104, 96]),
  test('Glycated haemoglobin', '%', [4, 5.6], [6.1, 6.3, 6.4, 5.8, 5.5]),
  test('Cholesterol, total', 'mg/dL', [undefined, 200], [196, 214, 232, 221, 205]),
  test('LDL cholesterol', 'mg/dL', [undefined, 100], [118, 134, 151, 142, null]),
  test('HDL cholesterol', 'mg/dL', [40, undefined], [38, 37, 35, 41, null]),
  test('Triglycerides', 'mg/dL', [undefined, 150], [148, 172, 190, 165, null]),
  test('Creatinine', 'mg/dL', [0.7, 1.3], [1, 1.1, 1, 0.9, 0.9]),
  test('Potassium', 'mmol/L', [3.5, 5.1], [4.2, 4.4, 3.9, null, null]),
  test('Vitamin D', 'ng/mL', [30, 100], [24, null, 14, null, null]),
  { name: 'Urine protein', unit: '', values: ['Trace', 'Negative', null, null, null] },
]

/**
 * Has to stay a function declaration: the table above calls it while the module loads, before a
 * `const` here would be set.
 */
function test(name: string, unit: string, [low, high]: (number | undefined)[], values: Test['values']): Test {
  // 'Cholesterol, total' becomes 'lab-cholesterol-total'. The prescription writes two of these ids
  // out by hand, so renaming creatinine or glycated haemoglobin here breaks that match.
  return { id: `lab-${name.toLowerCase().replace(/[^a-z0-9]+/g, '-')}`, name, unit, low, high, values }
}

/**
 * Takes one column of the table. An empty list makes flatMap drop a test that was not measured:
 * the oldest report keeps five of the thirteen. The check is for null and undefined, so a value of
 * 0 would stay.
 */
const report = (tests: Test[], index: number): SampleReading[] =>
  tests.flatMap(({ values, ...reading }) => {
    const value = values[index]
    return value === null || value === undefined ? [] : [{ ...reading, value }]
  })

/**
 * These ages pair by position with the values in ravisTests: 12 days goes with the first value,
 * 1010 with the fifth.
 */
export const ravisLabReports = [12, 190, 375, 640, 1010].map((daysAgo, index) => ({
  daysAgo,
  readings: report(ravisTests, index),
}))

export const meerasReadings = report(
  [
    test('Haemoglobin', 'g/dL', [12, 15], [10.6]),
    test('Ferritin', 'ng/mL', [15, 150], [9]),
    test('Thyroid-stimulating hormone', 'mIU/L', [0.4, 4], [2.1]),
  ],
  0,
)

/**
 * Gives '13 - 17' for two bounds, '< 200' or '> 40' for one, and an empty string for none.
 */
export function rangeText({ low, high }: SampleReading): string {
  if (low !== undefined && high !== undefined) return `${low} - ${high}`
  if (high !== undefined) return `< ${high}`
  return low === undefined ? '' : `> ${low}`
}

/**
 * The bounds themselves are normal: 17 against 13 to 17 is 'Normal', 17.1 is 'High'. Text values
 * get no flag.
 */
export function flagOf({ value, low = -Infinity, high = Infinity }: SampleReading): string {
  if (typeof value !== 'number') return ''
  if (value < low) return 'Low'
  return value > high ? 'High' : 'Normal'
}
