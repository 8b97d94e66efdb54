/*
 * Checks that an empty template note whose run was refused, because another window holds it, gets
 * a button that generates that note again.
 */
import { renderHook } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import { getStorage } from '@/core/platform'
import { startAgentRun } from '@/features/note'
import { note, resetStore, setSession } from '../session.testing'
import { useErrorAction } from './use-error-action'

it('offers to try again when another window was generating the note', () => {
  resetStore()
  setSession({
    phase: 'output',
    documents: [note('n1', { template_id: 'soap', document_type: 'custom', status: 'success', content: '' })],
  })
  // A fresh lease under another owner makes the run below fail to start.
  getStorage().local.set('agui-run-lease:n1', `other:${Date.now()}`)
  const regenerate = vi.fn()
  const { result, rerender } = renderHook(() => useErrorAction('s1', 'document', 'n1', regenerate))
  // Mode `document` gives no action as long as no run has failed.
  expect(result.current).toBeNull()
  startAgentRun({ sessionId: 's1', documentId: 'n1', templateId: 'soap', streamKey: 'auto:n1' })
  // Renders again to pick up the refused run, which lives outside the component.
  rerender()
  expect(result.current!.label).toBe('Try again')
  result.current!.onClick()
  expect(regenerate).toHaveBeenCalledWith('n1')
})
