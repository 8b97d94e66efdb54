/*
 * Checks that a crop which finishes after the dialog has gone is dropped. `cropImage` is replaced
 * by a promise that the test resolves itself, so that the unmount falls between the click and the
 * result.
 */
import { fireEvent, render, screen } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, it, vi } from 'vitest'
import { sleep } from '@common/sleep.ts'
import { CropImageDialog } from './crop-image-dialog'

let finishCropping = (_image: string) => {}
vi.mock('../layout/image-utils', () => ({
  cropImage: () => new Promise<string>((resolve) => (finishCropping = resolve)),
}))

it('applies no crop that was cancelled while the image was being read', async () => {
  const onApply = vi.fn()
  const dialog = (
    <CropImageDialog source="a.png" ratio={5} savedCrop={null} onApply={onApply} onClose={() => {}} />
  )
  const { unmount } = render(dialog)
  // Without a load event there is no selection, and applying would stop at an error message.
  fireEvent.load(screen.getByAltText('To crop'))
  await userEvent.click(screen.getByText('Apply crop'))
  expect(screen.getByRole('button', { name: /Apply crop/ })).toHaveProperty('disabled', true)
  unmount()
  finishCropping('data:image/png;base64,')
  // Lets the dialog's awaiting code run before the check.
  await sleep(0)
  expect(onApply).not.toHaveBeenCalled()
})
