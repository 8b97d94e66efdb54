/*
 * Holds drag and hover state outside React, per table id, so that rows can follow a table whose
 * React tree they are not part of. A write merges its patch and notifies only the subscribers of
 * that table.
 */
import { useCallback, useSyncExternalStore } from 'react'

/** What a table and its rows share during a drag or a hover. Never stored. */
export interface TableUiState {
  dragOrder: readonly string[] | null
  dragActiveKey: string | null
  deleteHoverKey: string | null
}

/**
 * One shared object, because `useSyncExternalStore` compares by identity: a fresh one per read
 * would render without end.
 */
const idle: TableUiState = { dragOrder: null, dragActiveKey: null, deleteHoverKey: null }

const tableUiStore = new Map<string, TableUiState>()
const listeners = new Map<string, Set<() => void>>()

const stateOf = (tableId: string) => tableUiStore.get(tableId) ?? idle

const isSame = (a: TableUiState, b: TableUiState) => JSON.stringify(a) === JSON.stringify(b)

export function setTableUiState(tableId: string, patch: Partial<TableUiState>): void {
  const next = { ...stateOf(tableId), ...patch }
  if (isSame(next, stateOf(tableId))) return
  // A table that is idle again leaves no entry behind.
  if (isSame(next, idle)) tableUiStore.delete(tableId)
  else tableUiStore.set(tableId, next)
  listeners.get(tableId)?.forEach((listener) => listener())
}

export function useTableUiState(tableId: string): TableUiState {
  const subscribe = useCallback(
    (listener: () => void) => {
      const own = listeners.get(tableId) ?? new Set()
      listeners.set(tableId, own.add(listener))
      return () => {
        own.delete(listener)
        if (!own.size) listeners.delete(tableId)
      }
    },
    [tableId],
  )
  return useSyncExternalStore(subscribe, () => stateOf(tableId))
}
