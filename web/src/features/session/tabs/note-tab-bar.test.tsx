/*
 * Walks through two deletions in one rendered tab bar: first a note outside the favourites list,
 * then one that is in it. The user configuration is filled before rendering, and the last step
 * checks what was written back to it. The steps build on each other, since the call count of the
 * mock carries over from the first note to the second.
 */
import { screen, waitFor } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { useState } from 'react'
import { expect, it, vi } from 'vitest'
import { configWrites, renderPage } from '@/core/stand-ins.testing'
import { readServerLists } from '@/core/user-config'
import { getSDK } from '@/features/recording/engine'
import { connectUserConfig } from '@/features/templates/library.testing'
import { NoteTabBar } from './note-tab-bar'

it('deletes a note at once, but asks before it deletes a favourite one', async () => {
  const server = await connectUserConfig()
  // Only n2 is listed, which makes n1 the ordinary note.
  const notes_ids = [{ id: 'n2', name: 'Diet sheet' }]
  await getSDK().sessions.updateConfig({ request_type: 'user', data: { notes_ids } })
  await readServerLists()
  const onDeleteTab = vi.fn<(id: string) => Promise<boolean>>().mockResolvedValue(true)
  // The bar is controlled, so this wrapper holds the active tab; without it, clicking n2 would not
  // move the buttons there.
  function Tabs() {
    const [active, setActive] = useState('n1')
    const tabs = ['n1', 'n2'].map((id) => ({ id, label: id, closable: true }))
    return (
      <NoteTabBar
        tabs={tabs}
        activeTabId={active}
        onTabChange={setActive}
        onRenameTab={() => {}}
        onDeleteTab={onDeleteTab}
        renderAddPopoverContent={() => null}
      />
    )
  }
  renderPage(<Tabs />)
  // Just the active tab shows its buttons, so a name such as “Remove notes” matches one element.
  const press = async (name: string) => userEvent.click(await screen.findByRole('button', { name }))

  await press('Remove notes')
  expect(onDeleteTab.mock.calls).toEqual([['n1']])
  await userEvent.click(screen.getByRole('tab', { name: 'n2' }))
  await press('Remove notes')
  await screen.findByText(/^“Diet sheet” is one of your favourite notes/)
  await press('Cancel')
  // Still the one call for n1: cancelling must not add another.
  expect(onDeleteTab).toHaveBeenCalledTimes(1)
  await press('Remove notes')
  await press('Delete')
  expect(onDeleteTab).toHaveBeenLastCalledWith('n2')
  await waitFor(() => expect(configWrites(server).at(-1)).toEqual({ notes_ids: [] }))
})
