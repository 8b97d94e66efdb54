/*
 * Puts the sidebar next to the open record and wires the loaders, the navigation stack and the
 * upload and delete dialogs together. Lists come from the shared store, which the loaders fill;
 * what is open comes from the view stack, and the chosen care context and dialog state live here.
 * Until the store has records, an error, loading or empty state takes the place of the whole
 * layout. Components below get their actions through a context.
 */
import { useCallback, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { cn } from '@/core/ui'
import {
  NoRecordsState,
  RecordsLoadingState,
  retryFailedLoads,
  SmartRecordsActionsContext,
  SmartUploadModal,
  TabLoadError,
  useCases,
  useRecordsStore,
  useSdk,
  type RecordUploadRequest,
} from '../kit'
import { DeleteRecordDialog } from './delete-record-dialog'
import { MainViewSwitch } from './main-view-switch'
import { RecordsSidebar } from './sidebar/records-sidebar'
import { uploadRecords } from './state/upload-records'
import { useAutoOpen } from './state/use-auto-open'
import { useCollectionLoader } from './state/use-collection-loader'
import { useRecordLoader } from './state/use-record-loader'
import { useViewActions } from './state/use-view-actions'
import { recordIdOf, useViewStack } from './state/use-view-stack'
import type { SmartRecordsViewProps } from './view-props'

/** In a narrower pane, a record next to the list can't be read. */
const ROOM_FOR_LIST_PX = 448

/**
 * Measures in a layout effect, so a narrow pane is known before the first paint, and then follows
 * its size. With no element yet, the answer is false.
 */
function useIsNarrow(element: HTMLElement | null): boolean {
  const [isNarrow, setNarrow] = useState(false)
  useLayoutEffect(() => {
    if (!element) return undefined
    // Without a width, the tab is hidden
    const measure = () => element.clientWidth && setNarrow(element.clientWidth < ROOM_FOR_LIST_PX)
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [element])
  return isNarrow
}

/** Goes inside `SdkProvider`, which remounts it for each patient. */
export function SmartRecordsView(props: SmartRecordsViewProps) {
  const { className, patientName, allowUpload = true, onDeleteRecord, onUploadFiles, onViewChange } = props
  const { store } = useSdk()
  const { view, canGoBack, navigation } = useViewStack()
  const [selectedCaseId, setSelectedCaseId] = useState<string | null>(null)
  const [deleteTarget, setDeleteTarget] = useState<string | null>(null)
  const [isUploadOpen, setUploadOpen] = useState(false)
  // State and not a ref: the layout mounts only once there are records, and storing its element
  // has to run the width effect again.
  const [root, setRoot] = useState<HTMLElement | null>(null)
  const isNarrow = useIsNarrow(root)
  const actions = useViewActions(props, navigation, setDeleteTarget)

  const records = useRecordLoader()
  const cases = useCases()
  const collection = useCollectionLoader()
  const hasRecords = useRecordsStore((state) => state.records.ids.length > 0)
  const status = useRecordsStore((state) => state.records.status)

  const selectCase = useCallback(
    (caseId: string | null) => {
      setSelectedCaseId(caseId)
      navigation.reset()
    },
    [navigation],
  )
  // Set in the capture phase, so a click counts even if a child stops it. A ref will do, as
  // nothing is drawn from it.
  const hasClicked = useRef(false)
  useAutoOpen((first) => {
    // The doctor may already have opened or ticked something.
    if (hasClicked.current) return
    if (first.kind === 'record') {
      // Goes first because it resets the navigation, which would otherwise undo the opening of the
      // record.
      selectCase(null)
      actions.selectRecord(first.id, first.isSmart)
    } else selectCase(first.id)
  })

  // The open record may have been deleted elsewhere
  useEffect(
    () =>
      store.subscribe(({ records: { byId } }, before) => {
        const id = recordIdOf(view)
        // Only the moment of removal counts. A record that wasn't in the store before, such as one
        // not loaded yet, stays open.
        if (id && before.records.byId.has(id) && !byId.has(id)) navigation.leaveRecord(id)
      }),
    [store, view, navigation],
  )

  // Reads the latest callback without being a dependency, so a host that passes a new function on
  // a render gets no repeated report.
  const reportView = useEffectEvent((shown: typeof view) => onViewChange?.(shown))
  useEffect(() => reportView(view), [view])

  async function refresh(): Promise<void> {
    retryFailedLoads()
    // The two run side by side, but only the records' result decides on the message; the
    // collection loader keeps its own error in the store.
    const [isFresh] = await Promise.all([records.refresh(), collection.load()])
    if (!isFresh) actions.onToast("Couldn't refresh the records. Please try again.", 'error')
  }

  function upload(requests: RecordUploadRequest[]): Promise<unknown> {
    // The host's handler, if given, gets the requests unchanged, and this function then leaves the
    // upload queue alone.
    if (onUploadFiles) return onUploadFiles(requests)
    const entries = requests.map((one) => ({ ...one, caseIds: one.careContextId ? [one.careContextId] : [] }))
    // The upload queue holds the outcome.
    return uploadRecords(store, entries).catch(() => {})
  }

  function afterDelete(recordId: string): void {
    navigation.leaveRecord(recordId)
    setDeleteTarget(null)
    onDeleteRecord?.(recordId)
  }

  if (!hasRecords) {
    if (status === 'error')
      return (
        <TabLoadError onRetry={() => Promise.all([records.load(), cases.refresh(), collection.load()])} />
      )
    // An empty list means no records only once it is fresh, so the other states keep the loading
    // screen.
    if (status !== 'fresh') return <RecordsLoadingState patientName={patientName} />
    return (
      <>
        <NoRecordsState onUpload={allowUpload ? () => setUploadOpen(true) : undefined} />
        {isUploadOpen && <SmartUploadModal onUpload={upload} onClose={() => setUploadOpen(false)} />}
      </>
    )
  }

  return (
    <SmartRecordsActionsContext value={actions}>
      <div
        ref={setRoot}
        onClickCapture={() => (hasClicked.current = true)}
        className={cn('mr-sv @container/records relative flex size-full min-h-0 flex-1', className)}
      >
        {/* Hidden, not unmounted, so that it keeps its scroll position in a long list. */}
        <div hidden={view.kind === 'original'} className="flex">
          <RecordsSidebar
            selectedCaseId={selectedCaseId}
            openRecordId={recordIdOf(view)}
            onSelectCase={selectCase}
            isNarrow={isNarrow}
            isRefreshing={status === 'loading'}
            onRefresh={() => void refresh()}
          />
        </div>
        <div className="flex min-w-0 flex-1 flex-col overflow-x-clip">
          <MainViewSwitch view={view} canGoBack={canGoBack} selectedCaseId={selectedCaseId} />
        </div>
        {deleteTarget && (
          <DeleteRecordDialog
            recordId={deleteTarget}
            container={root}
            onDeleted={() => afterDelete(deleteTarget)}
            onCancel={() => setDeleteTarget(null)}
          />
        )}
      </div>
    </SmartRecordsActionsContext>
  )
}
