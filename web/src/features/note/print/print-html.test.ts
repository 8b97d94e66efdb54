/*
 * Checks what ends up on a printed note: the captured body, the patient line, the letterhead and
 * the name of the PDF. The first cases call the builders directly after filling the page or the
 * store, while the later ones run previewDocument from start to end with a stubbed session
 * request. The store is shared and isn't emptied between tests, so every test block works on a
 * session id of its own.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { changeSession, sessionOf, useAppStore, type SessionPatient } from '@/core/store'
import { refreshPatientBriefly } from '@/features/patient'
import { scribeService } from '@/features/recording/engine'
import { captureRenderedNote } from './capture'
import { pdfFileName, previewDocument } from './print-flows'
import { buildPatientLine, buildPrintHtml } from './print-html'

// With spy, the module's real functions keep running, and a single test can still replace
// refreshPatientBriefly for one call.
vi.mock('@/features/patient', { spy: true })
// Only the loader is replaced. The real cssLength must stay, because print-html.ts checks the
// letterhead's sizes with it.
vi.mock('./letterhead', async (original) => ({
  ...(await original<object>()),
  getPrintHeaderFooter: async () => ({}),
}))

afterEach(() => document.body.replaceChildren())

it('captures one note only, with what is typed in its fields', () => {
  document.body.innerHTML = `<div data-print-content>
    <div data-note-id="other" hidden><div class="ProseMirror"><p>Private remark</p></div></div>
    <div data-note-id="shown"><button>Toolbar</button><div class="ProseMirror"><input><textarea></textarea></div></div>
    <div>A toast</div></div>`
  // Setting the property leaves the HTML attribute untouched, so innerHTML alone would lose what
  // was typed. The capture has to write it into the markup.
  document.querySelector('input')!.value = '650 mg'
  document.querySelector('textarea')!.value = 'after food'

  // The anchors at both ends prove that the toolbar button, the toast and the hidden note stay
  // out.
  expect(captureRenderedNote()).toMatch(
    /^<input value="650 mg"><textarea data-print-value="after food">[^<]*<\/textarea>$/,
  )
  expect(captureRenderedNote('other')).toBe('<p>Private remark</p>')
  expect(captureRenderedNote('removed')).toBeNull()
})

// In the second row both details drop out: an age of 0 counts as unknown, and "constructor" is no
// key of the Map, though a lookup in a plain object would have found an inherited function.
it.each([
  [{ username: 'A & <B>', age: 34, biologicalSex: 'F' }, 'A & <B>|34 yrs|Female'],
  [{ username: 'Ravi', age: 0, biologicalSex: 'constructor' }, 'Ravi'],
  [{ username: '', age: 0, biologicalSex: '' }, undefined],
])('prints the patient %j as %j', (patient: Omit<SessionPatient, 'oid'>, text) => {
  useAppStore.getState().setSessionV2Content('s1', { patient_details: { oid: 'p1', ...patient } })
  const line = buildPatientLine('s1')
  // Parsing turns the entities back into text, so "A & <B>" comes out whole only if the name was
  // escaped. With no details there is no line to parse.
  expect(line && new DOMParser().parseFromString(line, 'text/html').body.textContent).toBe(text)
})

it('prints the details that the directory has now, but the age of the day unless it was wrong', () => {
  const store = useAppStore.getState()
  const patient = { oid: 'p2', username: 'Mira', age: 30, biologicalSex: 'M' }
  store.setPatientByOid('p2', { ...patient, username: 'Meera', age: 31, biologicalSex: 'F' })
  const printed = (created_at: string) => {
    store.setSessionV2Content('s2', { patient_details: patient, created_at })
    // Tags become spaces so that neighbouring parts don't run together.
    return buildPatientLine('s2')?.replace(/<[^>]*>/g, ' ')
  }
  // Name and gender come from the directory, but the age stays at the 30 stored with the session
  // of 2020, not the directory's 31.
  expect(printed('2020-01-01T10:00:00Z')).toMatch(/Meera.*30 yrs.*Female/)
  expect(printed(new Date().toISOString())).toMatch(/Meera.*31 yrs.*Female/)
  store.setPatientByOid('p2', { ...patient, age: 3 })
  // Nobody gets younger, so a directory age of 3 shows that the stored 30 was wrong, and 3 is
  // printed.
  expect(printed('2020-01-01T10:00:00Z')).toMatch(/ 3 yrs/)
  // A baby, whose 3 were months
  store.setPatientByOid('p2', { ...patient, age: 0 })
  expect(printed('2020-01-01T10:00:00Z')).not.toContain('yrs')
})

it('waits for the patient who is just being linked', async () => {
  vi.spyOn(scribeService, 'getSessionDetails').mockResolvedValue({ ok: false } as never)
  useAppStore.getState().setSessionV2Content('s3', {})
  const setChanging = (is_patient_changing: boolean) =>
    changeSession('s3', ({ ui }) => ({ ui: { ...ui, is_patient_changing } }))
  setChanging(true)
  // Not awaited yet, since the preview is meant to wait for the flag that is cleared below.
  const preview = previewDocument('s3', undefined, { noteHtml: '<p>Note</p>' })
  changeSession('s3', { patient_details: { oid: 'p3', username: 'Ravi', age: 46, biologicalSex: 'M' } })
  setChanging(false)
  expect((await preview)?.previewHtml).toContain('Ravi')
})

it('has the name that the front desk has corrected since the recording', async () => {
  const patient = { oid: 'p5', username: 'Mira', age: 30, biologicalSex: 'F' }
  const store = useAppStore.getState()
  store.setSessionV2Content('s5', { patient_details: patient })
  store.setPatientByOid('p5', patient)
  vi.spyOn(scribeService, 'getSessionDetails').mockResolvedValue({ ok: false } as never)
  vi.mocked(refreshPatientBriefly).mockImplementationOnce(async (oid) =>
    store.setPatientByOid(oid, { ...patient, username: 'Meera' }),
  )
  const preview = await previewDocument('s5', undefined, { noteHtml: '<p>Note</p>' })
  // The s flag lets the lookahead search the whole document across line breaks, so the old name
  // may not appear anywhere.
  expect(preview?.previewHtml).toMatch(/^(?!.*Mira).*Meera/s)
})

it('is for the patient whom somebody has linked on another computer', async () => {
  const wrong = { oid: 'p3', username: 'Ravi', age: 46, biologicalSex: 'M' }
  useAppStore
    .getState()
    .setSessionV2Content('s4', { patient_details: wrong, additional_data: { a_id: 'a3' } })
  const data = { patient_details: { oid: 'p4', name: 'John' }, additional_data: { a_id: 'a4' } }
  vi.spyOn(scribeService, 'getSessionDetails').mockResolvedValue({ ok: true, data } as never)
  const preview = await previewDocument('s4', undefined, { noteHtml: '<p>Note</p>' })
  expect(preview?.previewHtml).toMatch(/^(?!.*Ravi).*John/s)
  // The session's other data is replaced together with the patient, instead of staying at a3.
  expect(sessionOf('s4')?.additional_data).toEqual({ a_id: 'a4' })
})

it("accepts only plain lengths and a URL from a profile's letterhead", () => {
  const html = buildPrintHtml('<p>Note</p>', {
    headerImage: 'https://clinic.test/a.png" onload="steal()',
    headerHeight: '1cm}</style><h1>Forged',
    headerTopMargin: '0.50CM',
  })
  const page = new DOMParser().parseFromString(html, 'text/html')
  // The quote in the image address is escaped and so stays inside src. The forged height is no
  // length and gives way to the default of 3cm. Without a footer image or height there is no
  // footer frame.
  expect(page.querySelector('h1, [onload], .print-footer-frame')).toBeNull()
  expect(page.title).not.toBe('')
  expect(html).toMatch(/--header-height: 3cm;\s+--header-top: 0.5CM;/)
})

// Runs of punctuation and spaces become one hyphen, an existing extension is kept in either case,
// and a title that leaves nothing usable falls back to "document".
it.each([
  ['Rx: follow up / 2025', 'Rx-follow-up-2025.pdf'],
  ['scan.PDF', 'scan.PDF'],
  ['', 'document.pdf'],
  ['मरीज़ सारांश.pdf', 'document.pdf'],
])('names the PDF of %j %s', (title, name) => expect(pdfFileName(title)).toBe(name))
