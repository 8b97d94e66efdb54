import { fireEvent, render, screen, waitFor } from '@testing-library/react'
import { expect, test } from 'vitest'
import { Dialog, DialogContent, toast } from '../ui'
import { ToastWrapper } from './toast-wrapper'

test('a toast can be dismissed without closing an open dialog', async () => {
  render(
    <>
      <Dialog defaultOpen>
        <DialogContent title="Edit details">What was typed</DialogContent>
      </Dialog>
      <ToastWrapper />
    </>,
  )
  toast.warning('Low microphone level', { untilDismissed: true })
  const cross = await screen.findByLabelText('Close toast')
  // The dialog starts listening for outside clicks one tick after it opens.
  await new Promise((resolve) => setTimeout(resolve))
  fireEvent.pointerDown(cross)
  fireEvent.click(cross)
  await waitFor(() => expect(screen.queryByText('Low microphone level')).toBeNull())
  expect(screen.queryByText('What was typed')).not.toBeNull()

  // Clicks that may belong to the double click that opened the dialog are ignored.
  await waitFor(() => {
    fireEvent.pointerDown(document.body)
    fireEvent.click(document.body)
    expect(screen.queryByText('What was typed')).toBeNull()
  })
})
