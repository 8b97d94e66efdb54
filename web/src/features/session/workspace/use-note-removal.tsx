/*
 * Deletes a note at once when its view reports it blank, and otherwise through a dialog that runs
 * the same removal on confirmation.
 */
import { useState } from 'react'
import { keepPageDuring } from '@/core/request'
import { ConfirmDialog } from '@/core/ui'
import { useFavouriteNotes } from '@/features/templates'
import type { SessionTab } from '../tabs/session-tab'
import type { SessionTabs } from '../tabs/use-session-tabs'
import type { TabViews } from './use-save-on-tab-change'

/** Asks before a note with any text is deleted: elsewhere, an "x" on a tab only closes it. */
export function useNoteRemoval({ handleDeleteTab }: SessionTabs, views: TabViews) {
  const { removeNote } = useFavouriteNotes()
  const [asked, setAsked] = useState({ name: '', isOpen: false, remove: () => {} })

  function removeTab({ id, label }: SessionTab): void {
    const remove = () =>
      void keepPageDuring(async () => {
        // The favourite goes only after the tab was deleted; a false result keeps it.
        if (await handleDeleteTab(id)) await removeNote(id)
      })
    // A tab without a mounted view, or with unreadable text, gives undefined, which is not an
    // empty string, so the doctor is asked.
    if (views.notes.get(id)?.getMarkdown()?.trim() === '') remove()
    else setAsked({ name: label, isOpen: true, remove })
  }

  // Closing changes only `isOpen`, so the title keeps the note's name.
  const dialog = (
    <ConfirmDialog
      title={`Delete “${asked.name}”?`}
      description="This note will be permanently deleted."
      confirmText="Delete"
      variant="destructive"
      open={asked.isOpen}
      onOpenChange={(isOpen) => setAsked({ ...asked, isOpen })}
      onConfirm={asked.remove}
    />
  )
  return { removeTab, dialog }
}
