import { sampleDoctor, samplePatients } from '@services/sample/people.ts'
import { useEffect, useState, type ReactNode } from 'react'
import { MedicalRecordsClient } from '@/features/records/client'
import { getRecordsClient, SdkProvider, toRecordView, useSdk } from '@/features/records/kit'

/** The stand-in services must run; `?service=` names them when they are not at their usual address. */
const service = new URLSearchParams(window.location.search).get('service') ?? undefined
const config = {
  baseUrl: service,
  vaultBaseUrl: service,
  accessToken: 'gallery',
  signedInBid: () => sampleDoctor.workspaceId,
}

/** For the console, and for tests in a real browser. */
Object.assign(window, {
  newRecordsClient: () =>
    new MedicalRecordsClient({ ...config, onUnauthorized: async () => config.accessToken }),
})

export function SamplePatient({ children }: { children: ReactNode }) {
  return (
    <SdkProvider config={config} bid={sampleDoctor.workspaceId} patientId={samplePatients.ravi.oid}>
      <ListedRecords>{children}</ListedRecords>
    </SdkProvider>
  )
}

/** As in the application, a record is opened only after it was listed. */
function ListedRecords({ children }: { children: ReactNode }) {
  const { bid, patientId, store } = useSdk()
  const [areListed, setListed] = useState(false)
  useEffect(() => {
    getRecordsClient()
      .listDocuments({ bid, patientId })
      .then((records) => store.getState().records.setAll(records.map((record) => toRecordView(record))))
      .catch(console.error)
      .finally(() => setListed(true))
  }, [bid, patientId, store])
  return areListed && children
}
