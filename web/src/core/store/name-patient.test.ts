/*
 * Checks when a message gets a name in front, by changing which session is marked as on screen in
 * the real store.
 */
import { expect, it } from 'vitest'
import { markSessionOnScreen, namePatientIfElsewhere, useAppStore } from '.'

it('names the patient of a message only while another session is on screen', () => {
  const { setSessionV2Content } = useAppStore.getState()
  setSessionV2Content('ravi', {
    patient_details: { oid: 'p1', username: 'Ravi Sample', age: 46, biologicalSex: 'M' },
  })
  setSessionV2Content('nobody', {})
  const message = () => namePatientIfElsewhere('ravi', 'Copied to note')

  expect(message()).toBe('Copied to note')
  const leave = markSessionOnScreen('ravi')
  expect(message()).toBe('Copied to note')
  expect(namePatientIfElsewhere('nobody', 'Copied to note')).toBe('Another session: Copied to note')
  // Without this, 'ravi' would still count as on screen beside 'meera', and the name would be
  // missing.
  leave()
  markSessionOnScreen('meera')
  expect(message()).toBe('Ravi Sample: Copied to note')
})
