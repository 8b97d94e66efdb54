/*
 * Drives note removal through a small page that has one button per note and the hook's own dialog.
 * The tab deletion is a mock that reports success, so the step after it, taking the note out of
 * the favourites, runs as well and is checked by what is written to the configuration.
 */
import { screen, waitFor } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, it, vi } from 'vitest'
import { configWrites, renderPage } from '@/core/stand-ins.testing'
import { readServerLists } from '@/core/user-config'
import type { NoteViewHandle } from '@/features/editor'
import { getSDK } from '@/features/recording/engine'
import { connectUserConfig } from '@/features/templates/library.testing'
import type { SessionTabs } from '../tabs/use-session-tabs'
import { useNoteRemoval } from './use-note-removal'

it('deletes a blank note at once, and asks before it deletes one with text or one that could not be read', async () => {
  const server = await connectUserConfig()
  // SOAP starts as a favourite, so deleting it must end with an empty list on the server.
  const notes_ids = [{ id: 'SOAP', name: 'Diet sheet' }]
  await getSDK().sessions.updateConfig({ request_type: 'user', data: { notes_ids } })
  await readServerLists()
  const handleDeleteTab = vi.fn<(id: string) => Promise<boolean>>().mockResolvedValue(true)
  // One text for each case: `\n` trims to nothing and counts as blank, `Rest` is text, and
  // undefined stands for a note whose text could not be read.
  const texts = { Blank: '\n', SOAP: 'Rest', Unread: undefined }
  const views = new Map(
    Object.entries(texts).map(([id, text]) => [id, { getMarkdown: () => text } as NoteViewHandle]),
  )
  function Tabs() {
    // The hook takes only `handleDeleteTab` from the tabs, so the other members can be left out.
    const removal = useNoteRemoval({ handleDeleteTab } as unknown as SessionTabs, {
      notes: views,
      context: { current: null },
    })
    const remove = (id: string) => removal.removeTab({ id, label: id })
    return (
      <>
        {Object.keys(texts).map((id) => (
          <button key={id} onClick={() => remove(id)}>
            {id}
          </button>
        ))}
        {removal.dialog}
      </>
    )
  }
  renderPage(<Tabs />)
  const press = async (name: string) => userEvent.click(await screen.findByRole('button', { name }))

  await press('Blank')
  await press('Unread')
  // Cancelling must leave the note alone, which is why the calls checked below contain only the
  // blank note.
  await press('Cancel')
  await press('SOAP')
  await screen.findByText('Delete “SOAP”?')
  expect(handleDeleteTab.mock.calls).toEqual([['Blank']])
  await press('Delete')
  expect(handleDeleteTab).toHaveBeenLastCalledWith('SOAP')
  // The favourite is removed after the awaited deletion, so the write may come later than the
  // click.
  await waitFor(() => expect(configWrites(server).at(-1)).toEqual({ notes_ids: [] }))
})
