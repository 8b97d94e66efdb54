/*
 * Checks that the script and style digests in the settings equal those computed by the ABHA
 * service module, and that a profile is mapped correctly, once with full data and once with values
 * that can't be read.
 */
import { expect, it } from 'vitest'
import { abhaDigest } from '@services/abha/index.ts'
import { settings } from '@/core/settings'
import { abhaProfileToPatient } from './abha-profile'

it("the development settings hold the digests of the stand-in's files", () => {
  expect(settings.abha).toMatchObject({
    scriptDigest: abhaDigest('abha.js'),
    styleDigest: abhaDigest('abha.css'),
  })
})

// The blank fln and the empty first health ID must be skipped, and the date read day first.
it('turns a full profile into a directory patient', () => {
  const { body, details } = abhaProfileToPatient({
    fln: '  ',
    fn: 'Abha',
    ln: 'Sample',
    dob: '7/4/1988',
    gen: 'F',
    mobile: '9000000101',
    'health-ids': ['', 'abha@sample'],
    abha_number: '12',
  })
  expect(body).toEqual({
    fln: 'Abha Sample',
    dob: '1988-04-07',
    is_age: false,
    gen: 'F',
    mobile: '+919000000101',
    username: '',
    abha: 'abha@sample',
  })
  expect(details).toMatchObject({ username: 'Abha Sample', ccd: '+91', mobile: '9000000101' })
})

it('leaves empty what it cannot read', () => {
  const { body, details } = abhaProfileToPatient({ fln: 'A', dob: '7 April 1988', gen: 'T', mobile: 'none' })
  expect(body).toEqual({ fln: 'A', dob: '', is_age: false, gen: 'O', mobile: '', username: '' })
  // The details also hold an undefined email, which toEqual treats as absent.
  expect(details).toEqual({ username: 'A', age: 0, biologicalSex: 'O' })
})
