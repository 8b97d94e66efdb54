/** The patient as stored on a session. */
export interface SessionPatient {
  oid: string
  /** The display name. */
  username: string
  age: number
  /** "M", "F", "O" or empty. */
  biologicalSex: string
  mobile?: string | undefined
  /** The dial code, such as "+91". */
  ccd?: string | undefined
  email?: string | undefined
  /** The clinic's own patient number. */
  uhid?: string | undefined
}

/** The patient as stored in the clinic's directory. */
export interface PatientRecord {
  oid: string
  /** Workspace id. */
  wid?: string
  /** Salutation. */
  s?: string
  fn?: string
  mn?: string
  ln?: string
  /** Full name. */
  fln?: string
  gen?: 'M' | 'F' | 'O'
  /** "YYYY-MM-DD" */
  dob?: string
  /** The date of birth was derived from an age. */
  is_age?: boolean
  /** Digits without the country code. */
  mobile?: string
  /** "+" and digits. */
  ccd?: string
  email?: string
  /** The clinic's own patient number. */
  username?: string
  /** National health id. */
  abha?: string
  /** Blood group. */
  bg?: string
  /** Archived. */
  arc?: boolean
  c_ate?: string | number
  u_ate?: string | number
  /** "P" on entries taken from the local mirror. */
  ps?: string
  extras?: { link?: string[]; [key: string]: unknown }
  [key: string]: unknown
}
