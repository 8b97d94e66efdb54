import { useSession } from '@/core/store'
import { PastSessionLink } from './past-session-link'

/** The links of the context, above its text. */
export function ContextToolbar({ sessionId }: { sessionId: string }) {
  const patientOid = useSession(sessionId, (session) => session?.patient_details?.oid ?? '')
  return (
    <div className="flex gap-2 py-2">
      {/* A list that was fetched for one patient must never be offered for the next. */}
      <PastSessionLink key={patientOid} sessionId={sessionId} patientOid={patientOid} />
    </div>
  )
}
