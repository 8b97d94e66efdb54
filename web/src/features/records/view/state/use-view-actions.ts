/*
 * Builds the one actions object that the view's components use, out of the host's props and the
 * view stack's navigation. Host callbacks are read from `host` at the moment of a call, so a host
 * that passes new functions on each render leaves the object as it is.
 */
import { useMemo } from 'react'
import { useLatest } from '@/core/ui'
import type { SmartRecordsViewProps, ViewActions } from '../view-props'
import type { Navigation } from './use-view-stack'

/** Calls the host's latest callbacks, and changes only when one of them is added or removed. */
export function useViewActions(
  props: SmartRecordsViewProps,
  navigation: Navigation,
  requestDelete: (recordId: string) => void,
): ViewActions {
  const host = useLatest(props)
  const { hideOpenInNewTab = false, renderScribeDocument } = props
  // Presence is reduced to booleans because these are memo dependencies: a new function for the
  // same action changes nothing, while undefined turning into a function rebuilds the object.
  const hasCopyToNote = Boolean(props.onCopyToNote)
  const copiesSections = Boolean(props.onCopyPrescriptionSections)
  const copiesVitals = Boolean(props.onCopyVitalsToNote)
  const attaches = Boolean(props.onAddToContext)

  return useMemo(() => {
    // `how` matters just when the view shows the original itself. A host that takes over gets the
    // record id without the case.
    const showOriginal = (how: 'push' | 'replace', recordId: string, caseId?: string) => {
      const { onViewOriginalRecord } = host.current
      if (onViewOriginalRecord) onViewOriginalRecord(recordId)
      else navigation[how]({ kind: 'original', recordId, caseId })
    }
    return {
      hasCopyToNote,
      hideOpenInNewTab,
      requestDelete,
      // Called while rendering, when `host` still holds the previous props.
      renderScribeDocument,
      // Without a host callback this call does nothing. The optional copy and attach actions
      // become undefined instead, so that their absence can be seen.
      onToast: (...toast) => host.current.onToast?.(...toast),
      onCopyToNote: (...copy) => host.current.onCopyToNote?.(...copy),
      onCopyPrescriptionSections: copiesSections
        ? (...copy) => host.current.onCopyPrescriptionSections?.(...copy)
        : undefined,
      onCopyVitalsToNote: copiesVitals ? (text) => host.current.onCopyVitalsToNote?.(text) : undefined,
      attachToContext: attaches
        ? (documentId, name, visitId) =>
            host.current.onAddToContext?.([{ documentId, name, ...(visitId && { visitId }) }])
        : undefined,
      back: navigation.back,
      // Starts a new stack, so nothing is left to go back to.
      selectRecord: (recordId, isSmart = true) =>
        navigation.showOnly({ kind: isSmart ? 'smart' : 'preview', recordId }),
      openSmartRecord: (recordId, caseId) => navigation.push({ kind: 'smart', recordId, caseId }),
      openHistory: (recordId, vitalId, returnTo, caseId) =>
        navigation.push({ kind: 'history', recordId, vitalId, returnTo, caseId }),
      openOriginal: (recordId, _from, _vitalId, caseId) => showOriginal('push', recordId, caseId),
      // Takes the top view's place: [empty, smart] becomes [empty, original], and going back then
      // leads to empty.
      replaceOriginal: (recordId, caseId) => showOriginal('replace', recordId, caseId),
    }
  }, [
    host,
    navigation,
    requestDelete,
    hideOpenInNewTab,
    renderScribeDocument,
    hasCopyToNote,
    copiesSections,
    copiesVitals,
    attaches,
  ])
}
