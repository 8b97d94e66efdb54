import { createContext, use } from 'react'
import { useStore } from 'zustand'
import type { RecordDocumentType, RecordView } from '../model/view-models'
import type { RecordsViewState, RecordsViewStore } from './view-store'

export interface SdkContextValue {
  bid: string
  patientId: string
  /** Keeps its identity while it holds the same ids in the same order. */
  linkedPatientIds: readonly string[] | undefined
  store: RecordsViewStore
  labelOf: (typeCode: string) => string
  documentTypes: readonly RecordDocumentType[]
  environment: string | undefined
}

export const SdkContext = createContext<SdkContextValue | null>(null)

export function useSdk(): SdkContextValue {
  const value = use(SdkContext)
  if (!value) throw new Error('useSdk must be used within <SdkProvider>')
  return value
}

/** Subscribes to one value of the patient's store. The selector must not build a new object. */
export function useRecordsStore<T>(select: (state: RecordsViewState) => T): T {
  return useStore(useSdk().store, select)
}

export function useRecord(id: string | null | undefined): RecordView | undefined {
  return useRecordsStore(({ records }) => (id ? records.byId.get(id) : undefined))
}

/** Whose record it is: the patient's, or a linked patient's. Its trends must be requested under this id. */
export function useRecordPatientId(id: string): string {
  const { patientId } = useSdk()
  return useRecordsStore(({ records }) => records.byId.get(id)?.patientId) || patientId
}
