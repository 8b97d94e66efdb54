import { createContext, use, type ReactNode } from 'react'
import type { CopiedVitalRow } from './types'

/** In window coordinates. */
export interface CopyAnchor {
  x: number
  y: number
}

/** Only `false` means that nothing was copied. */
type CopyResult = boolean | void | Promise<boolean | void>

/** What a published note tells the panel around it, which renders the count and the copy button. */
export interface ScribeCopyState {
  selectedCount: number
  total: number
  allSelected: boolean
  toggleAll: () => void
  copy: (anchor?: CopyAnchor) => Promise<boolean>
}

export interface ScribeDocumentRequest {
  documentId: string
  recordId: string
  /** The record's day, as displayed. */
  date: string
  setCopyState: (state: ScribeCopyState | null) => void
  onUnavailable: (reason?: string) => void
}

/** How a panel reaches the records view, and through it the screen around it. `Section` is the view's own type. */
export interface SmartRecordsActions<Section = never> {
  onCopyToNote: (text: string, anchor?: CopyAnchor, rows?: CopiedVitalRow[]) => CopyResult
  hasCopyToNote: boolean
  hideOpenInNewTab: boolean
  /** Takes the place of `onCopyToNote` for vitals and HTML records. */
  onCopyVitalsToNote?: (text: string) => CopyResult
  onCopyPrescriptionSections?: (sections: Section[], anchor?: CopyAnchor, date?: string) => CopyResult
  selectRecord: (recordId: string, isSmart?: boolean) => void
  openSmartRecord: (recordId: string, caseId?: string) => void
  openHistory: (recordId: string, vitalId: string, returnTo: string, caseId?: string) => void
  openOriginal: (recordId: string, from: string, vitalId?: string, caseId?: string) => void
  replaceOriginal: (recordId: string, caseId?: string) => void
  back: () => void
  attachToContext?: (documentId: string, name: string, visitId?: string) => void
  requestDelete: (recordId: string) => void
  onToast: (message: string, kind: 'success' | 'error') => void
  renderScribeDocument?: (request: ScribeDocumentRequest) => ReactNode
}

export const SmartRecordsActionsContext = createContext<SmartRecordsActions | null>(null)

export function useSmartRecordsActions<Section = never>(): SmartRecordsActions<Section> {
  const actions = use(SmartRecordsActionsContext)
  if (!actions) throw new Error('useSmartRecordsActions must be used inside SmartRecordsView')
  return actions as SmartRecordsActions<Section>
}
