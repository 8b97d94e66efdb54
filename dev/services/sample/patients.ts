import { otherSampleDoctor, sampleDoctor, samplePatients, type SamplePatient } from './people.ts'

type Row = [name: string, age: number, gender: SamplePatient['gender']]

/** Append only: a patient's oid, mobile number and UHID come from the position in this list. */
const others: Row[] = [
  ['Anita Example', 54, 'F'],
  ['Arjun Example', 8, 'M'],
  ['Fatima Demo', 39, 'F'],
  ['Gurpreet Sample', 62, 'M'],
  ['Lakshmi Demo', 73, 'F'],
  ['Kiran Example', 27, 'O'],
  ['Imran Demo', 44, 'M'],
  ['Priya Sample', 24, 'F'],
  ['Ravindra Example', 58, 'M'],
  ['Sunita Demo', 49, 'F'],
  ['Thomas Example', 35, 'M'],
  ['Zoya Sample', 3, 'F'],
  ['Venkatanarasimha Raghunathan Sample', 81, 'M'],
  ['Bhavna Demo', 29, 'F'],
  ['Chetan Sample', 51, 'M'],
  ['Deepa Example', 42, 'F'],
  ['Eshan Demo', 17, 'M'],
  ['Gauri Example', 66, 'F'],
  ['Harish Demo', 37, 'M'],
  ['Indu Sample', 57, 'F'],
  ['Jaya Demo', 33, 'F'],
  ['Kabir Sample', 12, 'M'],
  ['Leela Example', 78, 'F'],
  ['Manoj Demo', 47, 'M'],
  ['Nisha Example', 21, 'F'],
  ['Omar Sample', 60, 'M'],
  ['Pooja Demo', 36, 'F'],
  ['Rahul Demo', 28, 'M'],
  ['Sara Example', 45, 'F'],
  ['Tara Sample', 6, 'F'],
  ['Uday Example', 70, 'M'],
  ['Vani Demo', 52, 'F'],
  ['Yusuf Example', 41, 'M'],
]

/** The sample clinic's 36 patients, with the oids 800000000000001 to 800000000000036. */
export const clinicPatients: SamplePatient[] = [
  ...Object.values(samplePatients),
  ...others.map(([name, age, gender], index) => {
    const number = Object.keys(samplePatients).length + index + 1
    return { oid: String(800000000000000 + number), name, age, gender, mobile: 9000000000 + number }
  }),
]

/** Belongs to the other doctor's workspace, and must never show up in the sample clinic. */
export const dentalPatient: SamplePatient = {
  oid: '810000000000001',
  name: 'Dev Dental Sample',
  age: 34,
  gender: 'M',
  mobile: 9100000001,
}

/** Every sample patient as the directory stores it. Birthdays are in the past months, so the ages always hold. */
export function directoryRecords(today = new Date()) {
  const record = (wid: string) => (patient: SamplePatient, index: number) => {
    const born = new Date(Date.UTC(today.getFullYear() - patient.age, today.getMonth() - 1 - (index % 9), 12))
    const [fn, ...rest] = patient.name.split(' ')
    return {
      oid: patient.oid,
      wid,
      fn: fn!,
      ln: rest.join(' '),
      fln: patient.name,
      gen: patient.gender,
      dob: born.toISOString().slice(0, 10),
      is_age: false,
      mobile: String(patient.mobile),
      ccd: '+91',
      username: `SC${1001 + index}`,
      c_ate: 1_700_000_000 + index,
      u_ate: 1_700_000_000 + index,
    }
  }
  return [
    ...clinicPatients.map(record(sampleDoctor.workspaceId)),
    ...[dentalPatient].map(record(otherSampleDoctor.workspaceId)),
  ]
}
