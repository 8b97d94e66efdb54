/*
 * Connects the shared records view to a session: it supplies the patient, credentials and document
 * types, and routes what the doctor copies into the session. `RecordsTab` gathers these values and
 * hands them to the provider, and `PatientRecords` sits inside it because its refreshing reads
 * them back through the provider's context. One copy flow per mount serves the view, the published
 * note viewer and the pending copy menu. Leaving closes that flow and resets the vitals grid flag
 * in the store.
 */
import { memo, useCallback, useEffect, useState } from 'react'
import { RECORDS_CLIENT_CONFIG } from '@/core/app-constants'
import { currentAccessToken } from '@/core/access-token'
import { getHost } from '@/core/platform'
import { useAppStore, useSession } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { toast } from '@/core/ui'
import { usePatientProfile } from '@/features/patient'
import { useWorkspaceId } from '@/features/queue'
import { renewRecordsToken, type RecordsLogEvent } from '@/features/records/client'
import { retryFailedLoads, type RecordsKitConfig, type ScribeDocumentRequest } from '@/features/records/kit'
import { SdkProvider, SmartRecordsView, type MainView } from '@/features/records/view'
import { attachRecordToContext } from '../context/context-links'
import { createCopyFlow } from './copy/copy-flow'
import { PendingCopyMenu } from './copy/pending-copy-menu'
import { loadPublishedRecord } from './published/load-published-record'
import { PublishedRecordViewer } from './published/published-record-viewer'
import { useFreshRecords } from './use-fresh-records'
import { useRecordDocumentTypes } from './use-record-document-types'

function trackChange({
  eventType,
  eventName,
  status,
  platform,
  patientOid,
  bid,
  message,
  params,
}: RecordsLogEvent) {
  // Reads are dropped, so only other kinds of events are tracked. `params` is spread last and wins
  // over a field of the same name.
  if (eventType === 'read') return
  telemetry.track({ name: eventName, properties: { status, platform, patientOid, bid, message, ...params } })
}

/**
 * Only the desktop host gets an access token here; elsewhere it is undefined. The token is read
 * anew whenever the config is built, which is on each render of `RecordsTab`.
 */
const recordsViewConfig = (oid: string | undefined): RecordsKitConfig => ({
  ...RECORDS_CLIENT_CONFIG,
  defaultHeaders: { 'client-id': 'scribe-web', flavour: 'nalvoscribe-web' },
  accessToken: getHost() === 'desktop' ? currentAccessToken() : undefined,
  onUnauthorized: renewRecordsToken,
  onLog: trackChange,
  oid,
})

/** The medical records of the session's patient, from which the doctor copies into the session's notes. */
export const RecordsTab = memo(function RecordsTab({ sessionId }: { sessionId: string }) {
  const patientOid = useSession(sessionId, (session) => session?.patient_details?.oid ?? '')
  const userOid = useAppStore((state) => state.loggedInUserDetails?.oid)
  const bid = useWorkspaceId()
  const { documentTypes, allowUpload } = useRecordDocumentTypes()
  // Without a profile the provider gets no linked ids. Once they arrive, an active tab lists the
  // records again, since they are among the dependencies of `useFreshRecords`.
  const profile = usePatientProfile(patientOid)
  return (
    <SdkProvider
      config={recordsViewConfig(userOid)}
      bid={bid}
      patientId={patientOid}
      linkedPatientIds={profile?.linkedPatientIds}
      documentTypes={documentTypes}
    >
      <PatientRecords key={sessionId} sessionId={sessionId} allowUpload={allowUpload} />
    </SdkProvider>
  )
})

function onViewChange(view: MainView): void {
  // Runs for each kind of view, so going from the smart view to another one also sets the flag
  // back to false.
  useAppStore.getState().setIsVitalsGridOpen(view.kind === 'smart')
  // If the record is a published note, this loads it in parallel with the record's details.
  if (view.kind === 'smart' || view.kind === 'preview') void loadPublishedRecord(view.recordId)
}

/** The provider remounts it for each patient, which closes a copy that is still waiting. */
function PatientRecords({ sessionId, allowUpload }: { sessionId: string; allowUpload: boolean }) {
  // The initializer runs once per mount, so the flow stays bound to its first `sessionId`. The
  // `key` on this component makes a new session mount it anew and get its own flow.
  const [flow] = useState(() => createCopyFlow(sessionId))
  const isTabActive = useAppStore((state) => state.isRecordsTabActive)
  useEffect(() => {
    if (isTabActive) retryFailedLoads()
  }, [isTabActive])
  useFreshRecords(isTabActive)
  useEffect(
    () => () => {
      // An unmount brings no further view change, so the flag has to be reset here or it would
      // stay true after leaving from the smart view.
      flow.close()
      useAppStore.getState().setIsVitalsGridOpen(false)
    },
    [flow],
  )
  // Keeps its identity between renders while session and flow are the same. The request is spread
  // first, so it can't replace the session or the copy handler.
  const renderScribeDocument = useCallback(
    (request: ScribeDocumentRequest) => (
      <PublishedRecordViewer
        {...request}
        sessionId={sessionId}
        onCopySections={flow.onCopyPublishedSections}
      />
    ),
    [sessionId, flow],
  )
  // Only the first item is added to the context, and an empty list does nothing. Toasts of a kind
  // other than `error` appear as successes.
  return (
    <>
      <SmartRecordsView
        allowUpload={allowUpload}
        hideOpenInNewTab={getHost() === 'desktop'}
        onCopyToNote={flow.onCopyToNote}
        onCopyPrescriptionSections={flow.onCopyPrescriptionSections}
        onAddToContext={([item]) => item && void attachRecordToContext(sessionId, item)}
        onToast={(message, kind) => (kind === 'error' ? toast.error : toast.success)(message)}
        onViewChange={onViewChange}
        renderScribeDocument={renderScribeDocument}
      />
      <PendingCopyMenu sessionId={sessionId} flow={flow} />
    </>
  )
}
