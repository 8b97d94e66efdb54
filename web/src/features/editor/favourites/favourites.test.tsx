import { fireEvent, screen, waitFor } from '@testing-library/react'
import { beforeEach, expect, it, vi } from 'vitest'

// Stored tutorial counts and state held in modules would otherwise carry over into the next test.
// The reset only affects later imports, which is why `openStars` imports dynamically.
beforeEach(() => {
  vi.resetModules()
  localStorage.clear()
})

/** A fresh page, which has not read the doctor's configuration yet. */
async function openStars(save = async () => true) {
  const { configWrites, renderPage, watchToasts } = await import('@/core/stand-ins.testing')
  const server = await (await import('@/features/templates/library.testing')).connectUserConfig()
  const { FavouriteNoteStar } = await import('./favourite-note-star')
  const { useFavouriteNotes } = await import('@/features/templates')
  const onRender = vi.fn<(favourites: ReturnType<typeof useFavouriteNotes>) => void>()
  function Page() {
    onRender(useFavouriteNotes())
    return <FavouriteNoteStar documentId="d1" documentName="SOAP" save={save} />
  }
  renderPage(<Page />)
  return {
    server,
    toasts: watchToasts(),
    // Reads the latest render's value at each call, so tests see the current list and not the one
    // from the start.
    favourites: () => onRender.mock.lastCall![0],
    // One array of ids per configuration write, oldest first.
    sentIds: () =>
      configWrites(server).map(({ notes_ids }) => (notes_ids as { id: string }[]).map(({ id }) => id)),
  }
}

const press = async (name: string) => fireEvent.click(await screen.findByRole('button', { name }))

it('shows the tutorial twice, then adds the note under the given name', async () => {
  const page = await openStars()
  // The count rises on opening, so closing without adding still uses up a showing.
  for (const attempts of ['1', '2']) {
    await press('Add to favourite notes')
    await screen.findByText('Star a note')
    expect(localStorage.getItem('favourite_notes_tutorial_attempts')).toBe(attempts)
    await press('Close')
  }
  expect(screen.getByText('New')).toBeTruthy()
  // With both showings used, the third opening goes straight to the name field.
  await press('Add to favourite notes')
  fireEvent.change(await screen.findByLabelText('Note name'), { target: { value: ' Fever ' } })
  await press('Add')
  await screen.findByRole('button', { name: 'Remove from favourite notes' })
  expect(page.favourites().notes).toMatchObject([{ document_id: 'd1', document_name: 'Fever' }])
  expect([page.toasts, screen.queryByText('New')]).toEqual([['Added to favourite notes'], null])
})

it('does not add a note whose save failed', async () => {
  const page = await openStars(async () => false)
  // Storage is empty, so this first opening has the tutorial to continue from.
  for (const name of ['Add to favourite notes', 'Continue to add', 'Add']) await press(name)
  await waitFor(() => expect(page.toasts).toEqual(['Failed to add to favourite notes']))
  // Nothing was sent, and the form is still there with its name.
  expect([page.sentIds(), screen.getByLabelText<HTMLInputElement>('Note name').value]).toEqual([[], 'SOAP'])
})

it('writes the list only once it is loaded, one change at a time, and rolls back only the failed change', async () => {
  const { server, favourites, sentIds } = await openStars()
  // With the list unreadable, saving gives false and writes nothing, as a write could replace
  // favourites not yet seen.
  server.fail({ method: 'GET', path: '/config/', status: 500 })
  expect([await favourites().saveNote('a', 'A'), sentIds()]).toEqual([false, []])
  server.clearFaults()
  // Lets one write pass and fails the next, which is the removal of "a".
  server.fail({ method: 'PUT', path: '/config/', status: 500, after: 1, times: 1 })
  const { saveNote, removeNote } = favourites()
  // Started together without waiting, so the calls have to queue up.
  const results = await Promise.all([
    saveNote('a', 'A'),
    removeNote('a'),
    saveNote('b', 'B'),
    saveNote('b', 'B'),
  ])
  // The failed removal leaves "a" in place without undoing its save, and "b" is still added.
  // Saving "b" again also gives true, but the list holds it once.
  expect(results).toEqual([true, false, true, true])
  expect(sentIds().at(-1)).toEqual(['a', 'b'])
})

it('keeps the note that another computer has added since', async () => {
  const { favourites, sentIds } = await openStars()
  await favourites().saveNote('a', 'A')
  const { getSDK } = await import('@/features/recording/engine')
  const notes_ids = ['a', 'b'].map((id) => ({ id, name: id }))
  // Writes past the page's own list, as another computer would.
  await getSDK().sessions.updateConfig({ request_type: 'user', data: { notes_ids } })
  await favourites().removeNote('a')
  // This page never added "b" itself, so its removal of "a" must start from the server's current
  // list.
  expect(sentIds().at(-1)).toEqual(['b'])
})
