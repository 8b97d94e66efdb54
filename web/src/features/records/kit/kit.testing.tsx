/*
 * Each call builds a client, a view store, an SDK value and a set of mock actions, then renders
 * the content inside the two context providers. The client also goes into the shared client slot,
 * which must be filled before the render. Tests read the mocks and the store from the result.
 */
import { render } from '@testing-library/react'
import type { ReactNode } from 'react'
import { onTestFinished, vi } from 'vitest'
import { MedicalRecordsClient, type MedicalRecord } from '../client'
import { clientSlot } from './binding/client-slot'
import { SdkContext } from './binding/sdk-context'
import { createRecordsViewStore } from './binding/view-store'
import { makeTypeLabelResolver, toRecordView } from './model/view-models'
import { SmartRecordsActionsContext, type SmartRecordsActions } from './smart/actions'

/** Renders kit components for the patient "p1", with a client stubbed by the test. */
export function renderInKit(
  content: ReactNode,
  options: { client?: Partial<MedicalRecordsClient>; records?: MedicalRecord[] } = {},
) {
  // Stubs become own properties that hide the class's methods, and the last argument wins, so a
  // test may replace even `listCases`. Methods without a stub stay real.
  const client = Object.assign(
    new MedicalRecordsClient({ cache: false, signedInBid: () => 'b1' }),
    { listCases: async () => [] },
    options.client,
  )
  clientSlot.current = { client, onLog: undefined, handedToken: undefined }
  const store = createRecordsViewStore('b1', 'p1')
  // The arrow function keeps the index that `map` passes from becoming the `labelOf` argument of
  // `toRecordView`.
  store.getState().records.setAll(options.records?.map((record) => toRecordView(record)) ?? [])
  const sdk = {
    bid: 'b1',
    patientId: 'p1',
    linkedPatientIds: undefined,
    store,
    labelOf: makeTypeLabelResolver(),
    documentTypes: [{ id: 'lr', display_name: 'Lab Report' }],
    environment: undefined,
  }
  const actions = {
    hasCopyToNote: true,
    hideOpenInNewTab: false,
    onCopyToNote: vi.fn<SmartRecordsActions['onCopyToNote']>(),
    onToast: vi.fn(),
    back: vi.fn(),
    openOriginal: vi.fn(),
    selectRecord: vi.fn(),
    openSmartRecord: vi.fn(),
    openHistory: vi.fn(),
    replaceOriginal: vi.fn(),
    requestDelete: vi.fn(),
  }
  const view = render(content, {
    wrapper: ({ children }) => (
      <SdkContext value={sdk}>
        <SmartRecordsActionsContext value={actions}>{children}</SmartRecordsActionsContext>
      </SdkContext>
    ),
  })
  // Unmounting comes first, so that effect cleanups still find the client in the slot.
  onTestFinished(() => {
    view.unmount()
    clientSlot.current = null
  })
  return { ...view, actions, store }
}
