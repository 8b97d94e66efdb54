/*
 * Presses outside an open dialog at two moments, with fake timers, and checks when it asks to
 * close.
 */
import { fireEvent, render } from '@testing-library/react'
import { expect, it, onTestFinished, vi } from 'vitest'
import { Dialog, DialogContent } from './dialog'

it('stays open under the second press of a double click', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const onOpenChange = vi.fn()
  render(
    <Dialog open onOpenChange={onOpenChange}>
      <DialogContent title="Share" />
    </Dialog>,
  )
  // The last step advances by 0 ms, so that timers and promises started by the press run before
  // the check.
  const pressOutsideAfter = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms)
    fireEvent.pointerDown(document.body)
    fireEvent.click(document.body)
    await vi.advanceTimersByTimeAsync(0)
  }
  await pressOutsideAfter(200)
  expect(onOpenChange).not.toHaveBeenCalled()
  // This press comes 1200 ms after the dialog opened, too late for a double click.
  await pressOutsideAfter(1000)
  expect(onOpenChange).toHaveBeenCalledWith(false)
})
