/*
 * Lists the doctor's unsaved templates, one notice each, with buttons to discard or continue. The
 * list is a copy in state that is read again whenever `unsavedDraftsChanged` emits, so discarding
 * needs no state change here.
 */
import { useEffect, useState } from 'react'
import { useNavigate } from 'react-router'
import { Button, Notice } from '@/core/ui'
import { CREATE_ROUTE, EDIT_ROUTE } from './routes'
import type { TemplateDraft } from '../stored-drafts'
import { dropTemplateDraft, readUnsavedDrafts, resumeDraft, unsavedDraftsChanged } from './template-draft'

/** Lead back to the templates that the doctor left without saving. */
export function TemplateDraftNotices() {
  const navigate = useNavigate()
  const [drafts, setDrafts] = useState(readUnsavedDrafts)
  // Also by a slow save that ends only now
  useEffect(() => unsavedDraftsChanged.add(() => setDrafts(readUnsavedDrafts())), [])
  const resume = (draft: TemplateDraft) => {
    // Fills the store before the page changes, because the editor takes its template from there
    // when it mounts.
    resumeDraft(draft)
    // A generated template, with the action 'ai', is continued on the edit page too.
    void navigate(draft.action === 'create' ? CREATE_ROUTE : EDIT_ROUTE)
  }
  return drafts.map((draft) => {
    // A draft can hold no template or a blank title, and both get the general wording.
    const title = draft.template?.title?.trim()
    return (
      <Notice
        key={draft.id}
        title={title ? `“${title}” is not saved yet.` : 'You have a template that is not saved yet.'}
        className="mx-5 mt-5 py-1.5"
        action={
          <>
            <Button variant="quiet" size="sm" onClick={() => dropTemplateDraft(draft.id)}>
              Discard
            </Button>
            <Button variant="outline" size="sm" onClick={() => resume(draft)}>
              Continue
            </Button>
          </>
        }
      />
    )
  })
}
