/*
 * Checks that a view is saved inside the store update that leaves its tab. React holds rendering
 * back until the `act` callback ends, so both expectations inside it can pass through the
 * subscription alone.
 */
import { act, renderHook } from '@testing-library/react'
import { expect, it } from 'vitest'
import { useAppStore } from '@/core/store'
import type { NoteViewHandle } from '@/features/editor'
import { note, setSession } from '../session.testing'
import { useSessionTabs } from '../tabs/use-session-tabs'
import { useSaveOnTabChange } from './use-save-on-tab-change'

it('saves the tab that is left programmatically, before React has rendered the change', () => {
  const saved: string[] = []
  // `push` returns the new length, so `save` records the name and resolves to true.
  const view = (name: string) => ({ save: async () => saved.push(name) > 0 }) as NoteViewHandle
  const views = { notes: new Map([['own', view('own')]]), context: { current: view('context') } }
  setSession({ phase: 'processing', documents: [note('own')] })
  renderHook(() => useSaveOnTabChange(useSessionTabs('s1').store, views))

  act(() => {
    useAppStore.getState().setSessionV2Ui('s1', { selected_tab: 'context' })
    expect(saved).toEqual(['own'])
    // No tab is selected here: the new phase and document move the active tab off `context` by
    // themselves.
    setSession({ phase: 'output', documents: [note('own'), note('generated', { document_type: 'custom' })] })
    expect(saved).toEqual(['own', 'context'])
  })
})
