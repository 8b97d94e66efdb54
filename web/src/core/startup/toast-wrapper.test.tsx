import { configure, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { expect, test } from 'vitest'
import { Dialog, DialogContent, toast } from '../ui'
import { ToastWrapper } from './toast-wrapper'

// A busy machine may take longer than the usual second.
configure({ asyncUtilTimeout: 15_000 })

test('a toast can be dismissed over an open dialog, which stays', async () => {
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
  // The dialog begins to listen for presses outside it a moment after it has opened.
  await new Promise((resolve) => setTimeout(resolve))
  fireEvent.pointerDown(cross)
  fireEvent.click(cross)
  await waitFor(() => expect(screen.queryByText('Low microphone level')).toBeNull())
  expect(screen.queryByText('What was typed')).not.toBeNull()

  fireEvent.pointerDown(document.body)
  fireEvent.click(document.body)
  await waitFor(() => expect(screen.queryByText('What was typed')).toBeNull())
})
