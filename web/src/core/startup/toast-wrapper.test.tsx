import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { afterEach, expect, test } from 'vitest'
import { Dialog, DialogContent, toast } from '../ui'
import { ToastWrapper } from './toast-wrapper'

afterEach(cleanup)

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
  // The focus stays where the doctor types
  expect(fireEvent.mouseDown(cross)).toBe(false)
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

test.each([
  ['toast', () => toast.warning('Refused', { id: 'refused', untilDismissed: true })],
  ['card', () => toast.custom(<p>Refused</p>, 'refused')],
])('a %s stays if it is shown again while the one before it fades out', async (_kind, show) => {
  render(<ToastWrapper />)
  const untilShown = (count: number) =>
    waitFor(() => expect(screen.queryAllByText('Refused')).toHaveLength(count))
  show()
  await untilShown(1)
  toast.dismiss('refused')
  await waitFor(() => expect(document.querySelector('[data-removed=true]')).not.toBeNull())
  show()
  // For a moment, both are there
  await untilShown(2)
  await untilShown(1)
  show()
  toast.dismiss('refused')
  await untilShown(0)
})
