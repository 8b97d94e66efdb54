/*
 * Ties a subtree of the records view to one business and one patient. Each render sees to it that
 * the page's client exists, then hands the ids, the patient's store and the label lookup down
 * through one context. Without a business id or a patient id, the no-patient state is shown and
 * this code creates no client. The memos keep the context value's identity, so that its readers
 * re-render only when one of its parts has changed.
 */
import { Fragment, useEffect, useMemo, type ReactNode } from 'react'
import { DOCUMENT_TYPE_LABELS } from '../model/tables'
import { makeTypeLabelResolver, type RecordDocumentType } from '../model/view-models'
import { NoPatientState } from '../pieces/states'
import {
  currentRecordsClient,
  initRecordsClient,
  setRecordsClientToken,
  type RecordsKitConfig,
} from './kit-client'
import { SdkContext } from './sdk-context'
import { createRecordsViewStore } from './view-store'

export interface SdkProviderProps {
  config: RecordsKitConfig
  bid: string
  patientId: string
  linkedPatientIds?: readonly string[]
  /** The business's record types. When absent or empty, the built-in ones are used. */
  documentTypes?: readonly RecordDocumentType[]
  onUnknownDocumentType?: (typeCode: string) => void
  children: ReactNode
}

const BUILT_IN_TYPES = [...DOCUMENT_TYPE_LABELS].map(([id, display_name]) => ({ id, display_name }))

/** Binds its content to one patient. Another patient gets a new store, and the content is remounted. */
export function SdkProvider(props: SdkProviderProps) {
  return props.bid && props.patientId ? <RecordsViewProvider {...props} /> : <NoPatientState />
}

function RecordsViewProvider(props: SdkProviderProps) {
  const { config, bid, patientId, onUnknownDocumentType } = props
  const { accessToken, environment } = config
  // During the render, because the content's effects run before this component's.
  initRecordsClient(config, patientId)
  // The call during the render skips an empty token. This one also tells the client when a token
  // that it was handed has gone.
  useEffect(() => setRecordsClientToken(accessToken), [accessToken])

  useEffect(() => {
    // The client is looked up at each event and not captured, because a sign-out may have emptied
    // the slot by then.
    const sync = () => void currentRecordsClient()?.sync().catch(console.error)
    window.addEventListener('online', sync)
    return () => window.removeEventListener('online', sync)
  }, [])

  const store = useMemo(() => createRecordsViewStore(bid, patientId), [bid, patientId])
  // Joined to text because the host may pass a new array at each render: two arrays of 'a' and 'b'
  // both give 'a,b', so the memo below keeps its list. An empty list becomes undefined, as a
  // missing one does.
  const linked = props.linkedPatientIds?.join(',')
  const linkedPatientIds = useMemo(() => (linked ? linked.split(',') : undefined), [linked])
  const documentTypes = props.documentTypes?.length ? props.documentTypes : BUILT_IN_TYPES
  const labelOf = useMemo(
    () => makeTypeLabelResolver(documentTypes, onUnknownDocumentType),
    [documentTypes, onUnknownDocumentType],
  )
  const value = useMemo(
    () => ({ bid, patientId, linkedPatientIds, store, labelOf, documentTypes, environment }),
    [bid, patientId, linkedPatientIds, store, labelOf, documentTypes, environment],
  )
  return (
    <SdkContext value={value}>
      <Fragment key={`${bid}:${patientId}`}>{props.children}</Fragment>
    </SdkContext>
  )
}
