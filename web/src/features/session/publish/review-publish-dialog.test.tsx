/*
 * Renders the dialog for a session without a patient and checks what stands in the patient's
 * place.
 */
import { render, screen } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import { resetStore, setSession } from '../session.testing'
import { ReviewPublishDialog } from './review-publish-dialog'

// Without a printed page the dialog stays in its review step, where the patient line is shown.
vi.mock('@/features/note/print', () => ({ previewDocument: async () => null }))

it('says that no patient is chosen', () => {
  resetStore()
  setSession({ patient_details: null })
  const ids = { tabId: 'n1', documentId: 'n1' }
  const review = { ...ids, noteType: 'SOAP', publishDocumentType: undefined, noteHtml: null, json: undefined }
  const onPublish = async () => ({ ok: true }) as const
  render(<ReviewPublishDialog sessionId="s1" review={review} onPublish={onPublish} onClose={() => {}} />)
  // The sibling of the "Patient" label is the element with its value.
  expect(screen.getByText('Patient').nextSibling?.textContent).toBe('No patient chosen')
})
