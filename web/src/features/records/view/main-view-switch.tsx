/*
 * Chooses what fills the main area from the kind of the current view. An empty view falls back to
 * the selected case, or to a prompt when there is none; the other kinds show a record's vital
 * history, its original files or its details. The order of the tests matters, since the last
 * return takes whatever kind is left.
 */
import { memo } from 'react'
import {
  EmptyStateArt,
  OriginalRecordPanel,
  PanelState,
  useRecordsStore,
  useSmartRecordsActions,
  VitalHistoryPanel,
} from '../kit'
import { CareContextPanel } from './care-context/care-context-panel'
import { RecordPanel } from './record/record-panel'
import { RecordViewContext } from './state/use-ticks'
import type { MainView } from './state/use-view-stack'

interface MainViewSwitchProps {
  view: MainView
  canGoBack: boolean
  selectedCaseId: string | null
}

export const MainViewSwitch = memo(function MainViewSwitch(props: MainViewSwitchProps) {
  const { view, canGoBack, selectedCaseId } = props
  const { back } = useSmartRecordsActions()
  // Keyed by the case, so choosing another case starts with fresh state and its tab is All Records
  // again.
  if (view.kind === 'empty')
    return selectedCaseId ? (
      <CareContextPanel key={selectedCaseId} caseId={selectedCaseId} />
    ) : (
      <SelectRecordPrompt />
    )
  const { recordId, caseId } = view
  if (view.kind === 'history')
    return <VitalHistoryPanel recordId={recordId} vitalId={view.vitalId} caseId={caseId} />
  if (view.kind === 'original') return <OriginalRecordPanel recordId={recordId} onBack={back} />
  // The view itself is the context value, so panels further down can tell which view they are in
  // without passing it through props. The key gives each record its own panel state, and without a
  // way back the panel gets no back button.
  return (
    <RecordViewContext value={view}>
      <RecordPanel key={recordId} recordId={recordId} caseId={caseId} onBack={canGoBack ? back : undefined} />
    </RecordViewContext>
  )
})

function SelectRecordPrompt() {
  // The prompt asks for a care context only when the store has some.
  const noCareContext = useRecordsStore(({ cases }) => cases.ids.length === 0)
  return noCareContext ? (
    <PanelState
      art={<EmptyStateArt />}
      heading="Select a record"
      text="Pick a record on the left, or use the search bar to find one."
    />
  ) : (
    <PanelState
      art={<EmptyStateArt />}
      heading="Select a care context"
      text="Pick a record on the left to see its vitals or use the search bar."
    />
  )
}
