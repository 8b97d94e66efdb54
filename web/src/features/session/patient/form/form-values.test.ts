/*
 * Runs typed phone numbers through both form conversions: the Indian and British leading zero is
 * dropped, the Italian one stays, and a typed country code is not doubled.
 */
import { expect, it } from 'vitest'
import { toDirectoryPatient, toFormValues } from './form-values'

it.each([
  ['in', '09876543210', '+919876543210'],
  ['gb', '07400123456', '+447400123456'],
  ['it', '0236618300', '+390236618300'],
  ['in', '919876543210', '+919876543210'],
  ['in', '0', '+910'],
])('stores the number typed for %s, %s, as %s', (country, digits, mobile) => {
  const values = toFormValues({ name: 'Asha', age: '40', gender: 'F', uhid: '', phone: { country, digits } })
  // Not null, since name, age and gender are filled in.
  expect(toDirectoryPatient(values!).mobile).toBe(mobile)
})
