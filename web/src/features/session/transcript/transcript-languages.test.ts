/*
 * Runs translateTranscript with a conversion request that is accepted and a poll that ends as
 * failed, then compares the toasts. The engine module stays real except for pollUntilProcessed, so
 * that scribeService can be spied on.
 */
import { expect, it, vi } from 'vitest'
import { watchToasts } from '@/core/stand-ins.testing'
import { useAppStore } from '@/core/store'
import { pollUntilProcessed, scribeService } from '@/features/recording/engine'
import { resetStore, setSession } from '../session.testing'
import { translateTranscript } from './transcript-languages'

vi.mock('@/features/recording/engine', async (original) => ({
  ...(await original<object>()),
  pollUntilProcessed: vi.fn(),
}))

it.each([
  ['warns of a translation that fails', false, [expect.stringMatching(/^Translation is taking longer/)]],
  ['does not warn when the session was deleted meanwhile', true, []],
])('%s', async (_title, isDeleted, messages) => {
  const toasts = watchToasts()
  resetStore()
  setSession({ phase: 'output' })
  vi.spyOn(scribeService, 'convertTranscriptionToTemplate').mockResolvedValue({ ok: true, status_code: 202 })
  vi.mocked(pollUntilProcessed).mockImplementation(async () => {
    // The session goes during the poll, after the check that precedes it, so only the check inside
    // report can hold the toast back.
    if (isDeleted) useAppStore.getState().clearSessionV2Content('s1')
    return 'failed'
  })
  await translateTranscript('s1', 'hi')
  expect(toasts).toEqual(messages)
})
