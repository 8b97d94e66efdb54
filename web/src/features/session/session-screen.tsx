import { useAppStore } from '@/core/store'
import { PageHeader } from '@/core/ui'

/** Lists a session's notes. Without an id it is the session that is about to be recorded. */
export function SessionScreen({ sessionId }: { sessionId?: string | undefined }) {
  const session = useAppStore((state) => state.sessionV2ContentById[sessionId ?? state.newSessionId])
  return (
    <>
      <PageHeader title={session?.patient_details?.username ?? (sessionId ? 'Session' : 'New session')} />
      <ul className="mx-auto flex max-w-3xl flex-col gap-3 p-5">
        {session?.documents.map((document) => (
          <li key={document.document_id} className="rounded-lg border bg-surface px-4 py-3 shadow-card">
            {document.document_name}
          </li>
        ))}
      </ul>
    </>
  )
}
