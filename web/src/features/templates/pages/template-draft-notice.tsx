/*
 * Shows one unsaved template as a notice, with buttons to discard it or to continue with it. The
 * draft is read into state when the notice mounts, and that state decides whether anything is
 * shown.
 */
import { useState } from 'react'
import { useNavigate } from 'react-router'
import { Button, Notice } from '@/core/ui'
import { CREATE_ROUTE, EDIT_ROUTE } from './routes'
import { dropTemplateDraft, openTemplateDraft, readTemplateDraft } from './template-draft'

/** Leads back to a template that the doctor left without saving. */
export function TemplateDraftNotice() {
  const navigate = useNavigate()
  const [draft, setDraft] = useState(readTemplateDraft)
  if (!draft) return null
  // Clears the state too, since the notice would otherwise stay until the next mount.
  const discard = () => {
    dropTemplateDraft()
    setDraft(null)
  }
  const resume = () => {
    openTemplateDraft(draft)
    void navigate(draft.action === 'create' ? CREATE_ROUTE : EDIT_ROUTE)
  }
  // A title of blanks counts as none and gets the general wording.
  const title = draft.template.title?.trim()
  return (
    <Notice
      title={title ? `“${title}” is not saved yet.` : 'You have a template that is not saved yet.'}
      className="mx-5 mt-5 py-1.5"
      action={
        <>
          <Button variant="quiet" size="sm" onClick={discard}>
            Discard
          </Button>
          <Button variant="outline" size="sm" onClick={resume}>
            Continue
          </Button>
        </>
      }
    />
  )
}
