/*
 * Checks two pieces of editor feedback: the copy action that `ErrorStateActions` offers for a
 * session's transcript, and the timer that closes a toast card. Both tests run on fake timers and
 * move the clock by hand, and the transcript reaches the component through the shared store.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import { getPlatform } from '@/core/platform'
import { useAppStore, type SessionDocument } from '@/core/store'
import { SessionToastCard } from '@/core/ui'
import { ErrorStateActions } from '.'

afterEach(() => {
  cleanup()
  vi.useRealTimers()
})

const setTranscripts = (texts: Record<string, string>) =>
  useAppStore.getState().setSessionV2Content('s1', {
    transcript: Object.entries(texts).map(([lang, content]) => ({ lang, content }) as SessionDocument),
  })

it('copies the spoken transcript, and offers nothing without one', async () => {
  vi.useFakeTimers()
  const writeText = vi.spyOn(getPlatform().clipboard, 'writeText').mockResolvedValue()
  // A transcript of one blank counts as none, so nothing at all is rendered.
  setTranscripts({ raw: ' ' })
  const { container } = render(<ErrorStateActions sessionId="s1" showCopyTranscript />)
  expect(container.innerHTML).toBe('')

  act(() => setTranscripts({ hi: 'खांसी', raw: ' Cough ' }))
  const button = screen.getByRole('button')
  // The second click comes 1500 ms after the first, and 1500 ms later the button still says
  // Copied, so each click restarts the countdown. Another 500 ms make 2000, and the label returns.
  for (let copies = 0; copies < 2; copies++) {
    await act(async () => void fireEvent.click(button))
    act(() => void vi.advanceTimersByTime(1500))
    expect(button.textContent).toBe('Copied')
  }
  act(() => void vi.advanceTimersByTime(500))
  expect([button.textContent, writeText.mock.lastCall]).toEqual(['Copy transcript', ['Cough']])
})

it.each([
  [undefined, 1],
  [0, 0],
])('a toast card with the time %s closes %i times within two seconds', (autoCloseMs, count) => {
  vi.useFakeTimers()
  const onClose = vi.fn()
  render(<SessionToastCard title="Saved" autoCloseMs={autoCloseMs} onClose={onClose} />)
  vi.advanceTimersByTime(2000)
  expect(onClose).toHaveBeenCalledTimes(count)
})
