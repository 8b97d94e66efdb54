import { useSession } from '@/core/store'
import { AttachmentLink } from './attachment-link'
import { PastSessionLink } from './past-session-link'

/** The links of the context, above its text. */
export function ContextToolbar({ sessionId }: { sessionId: string }) {
  const patientOid = useSession(sessionId, (session) => session?.patient_details?.oid ?? '')
  return (
    // A list that was fetched for one patient must never be offered for the next.
    <div key={patientOid} className="flex gap-2 py-2">
      <PastSessionLink sessionId={sessionId} patientOid={patientOid} />
      <AttachmentLink sessionId={sessionId} patientOid={patientOid} />
    </div>
  )
}
