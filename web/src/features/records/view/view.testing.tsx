/*
 * Gives tests of the records view their data, a client with mocked methods, and a rendered view.
 * `fakeClient` puts its client into the page's slot, so it has to run before anything asks for a
 * client. `renderView` then mounts the view for patient "p1" under bid "b1", the same bid that the
 * client reports as signed in.
 */
import { cleanup } from '@testing-library/react'
import { onTestFinished, vi } from 'vitest'
import { renderPage } from '@/core/stand-ins.testing'
import { MedicalRecordsClient, type CaseRecord, type MedicalRecord, type PatientScope } from '../client'
import { buildCollectionItems, type CollectionFilter } from '../client/repository/collections'
import { groupCollectionByMonth } from '../client/repository/groups'
import { SdkProvider } from '../kit'
import { clientSlot } from '../kit/binding/client-slot'
import { SmartRecordsView } from './smart-records-view'
import type { SmartRecordsViewProps } from './view-props'

/** A record of the patient "p1", dated on a day of March 2025. */
export const record = (
  document_id: string,
  day: number,
  more: Partial<MedicalRecord> = {},
): MedicalRecord => ({
  document_id,
  document_type: 'lr',
  patient_id: 'p1',
  upload_date: new Date(2025, 2, day, 12).getTime() / 1000,
  ...more,
})

/**
 * The id doubles as the display name, so a test can look for a case by the id it chose.
 */
export const careContext = (id: string): CaseRecord => ({
  id,
  item: { display_name: id, created_at: 1_600_000_000 },
})

/**
 * Runs the repository's own grouping, which the mocked `groupCollectionItems` uses too.
 */
export const grouped = (records: MedicalRecord[], cases: CaseRecord[] = [], filter?: CollectionFilter) =>
  groupCollectionByMonth(buildCollectionItems(records, cases, { filter }))

/** Makes the page's client serve these lists. Its methods are mocks. */
export function fakeClient(records: MedicalRecord[] = [], cases: CaseRecord[] = []) {
  type Client = MedicalRecordsClient
  // Linked patients count as well: "p1" with linked ["p2"] keeps the records of both.
  const inScope = ({ patientId, linkedPatientIds = [] }: PatientScope) =>
    records.filter(({ patient_id }) => [patientId, ...linkedPatientIds].includes(String(patient_id)))
  // The refresh answers without the linked patients' records, so a list built from its response
  // would lack them. The mocks without an implementation return undefined until a test gives them
  // one.
  const methods = {
    listDocuments: vi.fn<Client['listDocuments']>(async (scope) => inScope(scope)),
    listLocalDocuments: vi.fn<Client['listDocuments']>(async (scope) => inScope(scope)),
    refreshDocumentSource: vi.fn<Client['listDocuments']>(async ({ bid, patientId }) =>
      inScope({ bid, patientId }),
    ),
    listCases: vi.fn(async () => cases),
    groupCollectionItems: vi.fn<Client['groupCollectionItems']>(async (options) =>
      grouped(inScope(options), cases, options.filter),
    ),
    describeDocument: vi.fn<Client['describeDocument']>(async () => ({})),
    getSmartReport: vi.fn<Client['getSmartReport']>(),
    getParameterTrend: vi.fn<Client['getParameterTrend']>(async () => ({})),
    addDocument: vi.fn<Client['addDocument']>(),
    deleteDocument: vi.fn<Client['deleteDocument']>(),
  }
  // The mocks take precedence over the class's methods of the same name; everything not listed
  // keeps its real implementation.
  const client = Object.assign(new MedicalRecordsClient({ cache: false, signedInBid: () => 'b1' }), methods)
  clientSlot.current = { client, onLog: undefined, handedToken: undefined }
  // Needs a running test. Unmounting comes first, so that no mounted component is left when the
  // slot is emptied.
  onTestFinished(() => {
    cleanup()
    clientSlot.current = null
    sessionStorage.clear()
  })
  // These are the same functions that the client holds, so a test can change an answer or count
  // calls after rendering.
  return methods
}

export function renderView(props: SmartRecordsViewProps = {}, linked?: string[]) {
  const view = (patientId: string, linkedPatientIds?: string[]) => (
    <SdkProvider config={{}} bid="b1" patientId={patientId} linkedPatientIds={linkedPatientIds}>
      <SmartRecordsView {...props} />
    </SdkProvider>
  )
  const { rerender } = renderPage(view('p1', linked))
  // The linked patients must be passed again, since leaving them out clears them.
  return { showPatient: (...patient: Parameters<typeof view>) => rerender(view(...patient)) }
}
