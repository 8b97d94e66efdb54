/*
 * Drives the whole settings page by its visible controls and then checks the Save button, the
 * messages and the stored configuration. Each test calls `connectStandIns` before it renders the
 * page or uses the SDK. Some tests make a request fail or wait through `server.fail`; others write
 * to the configuration through the SDK, as another window would. The Save button serves as the
 * sign of state: it is disabled while there is nothing to save.
 */
import { fireEvent, screen, waitFor } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, it } from 'vitest'
import { configWrites, connectStandIns, renderPage, watchToasts } from '@/core/stand-ins.testing'
import type { UserConfig } from '@/core/user-config'
import { getSDK } from '@/features/recording/engine'
import { PrintSettingsPage } from '.'

/**
 * Matches by the first letters only, so the button is still found if its label changes during a
 * save. It is looked up anew on each call.
 */
const saveButton = () => screen.getByRole<HTMLButtonElement>('button', { name: /^Sav/ })

it('offers no form until the stored layout has been read', async () => {
  const server = await connectStandIns()
  // Only one request fails, so "Try again" gets the layout.
  server.fail({ path: '/config/', status: 500, times: 1 })
  renderPage(<PrintSettingsPage />)
  await screen.findByText('Could not load print settings')
  expect(screen.queryByText('Save Changes')).toBeNull()
  await userEvent.click(screen.getByText('Try again'))
  await screen.findByText('Click to upload header')
  expect(saveButton().disabled).toBe(true)
})

it('keeps the edits after a failed save and is clean after a successful one', async () => {
  const server = await connectStandIns()
  const toasts = watchToasts()
  renderPage(<PrintSettingsPage />)
  await userEvent.click(await screen.findByText('Simple Layout Control'))
  await userEvent.click(screen.getByText('Compact'))
  server.fail({ method: 'PUT', path: '/config/', status: 500, times: 1 })
  await userEvent.click(saveButton())
  // An enabled button after the failure shows that the edits are still there to be saved.
  await waitFor(() => expect(saveButton().disabled).toBe(false))
  await userEvent.click(saveButton())
  await waitFor(() => expect(toasts).toEqual(['Failed to save print settings', 'Print settings saved']))
  // The list must hold exactly one write, the second attempt. The Compact preset of 2 and 1.5 cm
  // is stored as 20 and 15 mm.
  expect(configWrites(server)).toMatchObject([{ header: { height: 20 }, footer: { height: 15 } }])
  await waitFor(() => expect(saveButton()).toMatchObject({ disabled: true, textContent: 'Save Changes' }))
})

it('keeps its window open until the layout is saved', async () => {
  const server = await connectStandIns()
  // `dispatchEvent` returns false when a listener has called `preventDefault`, which is how a page
  // asks the browser to confirm before it closes.
  const mayClose = () => window.dispatchEvent(new Event('beforeunload', { cancelable: true }))
  renderPage(<PrintSettingsPage />)
  await userEvent.click(await screen.findByText('Simple Layout Control'))
  // An unsaved edit does not hold the window by itself; a save in progress does.
  expect(mayClose()).toBe(true)
  let finishUpload = () => {}
  const heldUntil = new Promise<void>((resolve) => (finishUpload = resolve))
  // Holds the response to the save until `finishUpload` is called, so that the state in between
  // can be checked.
  server.fail({ method: 'PUT', path: '/config/', heldUntil })
  await userEvent.click(saveButton())
  expect(mayClose()).toBe(false)
  finishUpload()
  await waitFor(() => expect(saveButton().textContent).toBe('Save Changes'))
  expect(mayClose()).toBe(true)
})

it('keeps the footer that another window has saved, when the header is changed here', async () => {
  await connectStandIns()
  const { sessions } = getSDK()
  const image = {
    type: 'image',
    data: btoa('\x89PNG'),
    content_type: 'image/png',
    width: 210,
    height: 30,
    unit: 'mm',
  }
  const saveElsewhere = (data: object) => sessions.updateConfig({ request_type: 'user', data: { ...data } })
  await saveElsewhere({ header: image })
  renderPage(<PrintSettingsPage />)
  const [headerHeight] = await screen.findAllByRole('slider')
  // Comes after the page has read the layout, so the page does not know of this footer when the
  // header is edited.
  await saveElsewhere({ footer: image })
  fireEvent.change(headerHeight!, { target: { value: '4' } })
  await userEvent.click(saveButton())
  await waitFor(() => expect(saveButton().textContent).toBe('Save Changes'))
  // The header has the 4 cm set here, and the footer keeps the 30 mm saved elsewhere. Both images
  // come back as URLs, although they were sent as data.
  expect((await sessions.getConfig()).data).toMatchObject({
    header: { type: 'image', height: 40, url: expect.stringMatching(/header/) as string },
    footer: { type: 'image', height: 30, url: expect.stringMatching(/footer/) as string },
  })
})

it("combines the doctor's edit with what another window has saved, and shows that where nothing is edited", async () => {
  await connectStandIns()
  const { sessions } = getSDK()
  const margin = (height: number) => ({ type: 'margin', width: 210, height, unit: 'mm' })
  const saveElsewhere = async (header: number, footer: number) => {
    const data = { header: margin(header), footer: margin(footer) }
    await sessions.updateConfig({ request_type: 'user', data })
  }
  await saveElsewhere(40, 30)
  renderPage(<PrintSettingsPage />)
  const spaces = await screen.findAllByRole<HTMLInputElement>('slider')
  // The page still shows 4 and 3 cm at this point, as no notice of this write is sent.
  await saveElsewhere(60, 30)
  fireEvent.change(spaces[1]!, { target: { value: '5' } })
  await userEvent.click(saveButton())
  // The header was not touched here, so it takes the other window's 6 cm, while the footer keeps
  // the 5 cm edited here.
  await waitFor(() => expect(spaces.map(({ value }) => value)).toEqual(['6', '5']))
  expect((await sessions.getConfig()).data).toMatchObject({ header: margin(60), footer: margin(50) })

  await saveElsewhere(20, 15)
  // A channel does not deliver to itself but does reach others of the same name, even in the same
  // window, so a new one plays the other window. With no edits open, the page takes over 2 and 1.5
  // cm.
  new BroadcastChannel('print-config-updates').postMessage({ type: 'print-config-updated' })
  await waitFor(() => expect(spaces.map(({ value }) => value)).toEqual(['2', '1.5']))
})

it.each([
  { type: 'margin', width: 210, height: 45, unit: 'mm' },
  { type: 'image', data: btoa('\x89PNG'), content_type: 'image/png', width: 210, height: 45, unit: 'mm' },
])('saves the $type again after the print settings were switched off and on', async (header) => {
  await connectStandIns()
  const { sessions } = getSDK()
  await sessions.updateConfig({ request_type: 'user', data: { header, footer: header } })
  renderPage(<PrintSettingsPage />)
  const storedHeader = async () => ((await sessions.getConfig()).data as UserConfig).header
  // The first round switches the settings off and saves, the second switches them on and saves
  // again.
  for (const isOn of [false, true]) {
    await userEvent.click(await screen.findByRole('switch'))
    await userEvent.click(saveButton())
    await waitFor(() => expect(saveButton()).toMatchObject({ disabled: true, textContent: 'Save Changes' }))
    // Switching off stores null, so the element of the second round can only come from what the
    // page has kept. Its type and its 45 mm must both survive.
    expect(await storedHeader()).toEqual(
      isOn ? expect.objectContaining({ type: header.type, height: 45 }) : null,
    )
  }
})

it.each([
  [
    'Image must be under 5MB',
    new File([new Uint8Array(5 * 1024 * 1024 + 1)], 'a.png', { type: 'image/png' }),
  ],
  ['Could not read image file', new File(['<svg/>'], 'a.svg', { type: 'image/svg+xml' })],
])('refuses a file with "%s"', async (message, file) => {
  await connectStandIns()
  const toasts = watchToasts()
  renderPage(<PrintSettingsPage />)
  // By default `upload` drops files that the input's `accept` does not allow, and the SVG would
  // never reach the page's own check.
  await userEvent.upload(await screen.findByLabelText('Header Image file'), file, { applyAccept: false })
  await waitFor(() => expect(toasts).toEqual([message]))
  // A refused file must leave the layout as it was, with nothing to save.
  expect(saveButton().disabled).toBe(true)
})
