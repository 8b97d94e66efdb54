/*
 * Renders the records view with its client patched to count local reads. The patch goes onto the
 * shared client before the view mounts, so reads from the first render on are counted. A small
 * component inside the provider passes the store out to the returned functions.
 */
import { createRoot } from 'react-dom/client'
import { PlatformProvider } from '@/core/platform/react'
import { getRecordsClient, useSdk, type RecordsViewStore } from '@/features/records/kit'
import { initRecordsClient } from '@/features/records/kit/binding/kit-client'
import { SdkProvider, SmartRecordsView } from '@/features/records/view'

/** Mounts the view at the window's usual size, and counts how often it reads the whole cache again. */
export function showRecordsView() {
  initRecordsClient({}, 'patient')
  const client = getRecordsClient()
  // Called below as plain functions, so they must not depend on their object.
  const { listLocalDocuments, groupCollectionItems } = client
  let rereads = 0
  Object.assign(client, {
    listLocalDocuments(options) {
      rereads++
      return listLocalDocuments(options)
    },
    groupCollectionItems(options) {
      // Groupings that may also ask the server are left out of the count.
      if (options.localOnly) rereads++
      return groupCollectionItems(options)
    },
  } satisfies Partial<typeof client>)

  let store: RecordsViewStore
  const keepStore = (found: RecordsViewStore) => (store = found)
  function View() {
    keepStore(useSdk().store)
    return <SmartRecordsView onCopyToNote={() => true} />
  }
  const panel = document.body.appendChild(document.createElement('div'))
  panel.style.cssText = 'display: flex; width: 1024px; height: 660px'
  createRoot(panel).render(
    <PlatformProvider>
      <SdkProvider config={{}} bid="bench" patientId="patient">
        <View />
      </SdkProvider>
    </PlatformProvider>,
  )

  return {
    rereads: () => rereads,
    /** The first record is the open one, which then shows its vitals. */
    markFirstSmart() {
      // Needs a rendered view with at least one record.
      const { ids, byId, upsert } = store.getState().records
      upsert({ ...byId.get(ids[0]!)!, isSmart: true })
    },
  }
}
