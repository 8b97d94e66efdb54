/*
 * Appends a section to an open note through Ask AI's tools, accepts nothing, and expects the
 * notice to count it.
 */
import { render, screen } from '@testing-library/react'
import { it } from 'vitest'
import { NOTE, openNote, SESSION } from '@/features/askai/tools/tools.testing'
import { LeftOutNotice } from './left-out-notice'

it('says that a suggestion from Ask AI still waits for a decision', async () => {
  const note = openNote()
  await note.edit({ op: 'append', path: '/sections/-', text: '## Sick note\n\nRest for 3 days' })
  render(<LeftOutNotice sessionId={SESSION} documentId={NOTE} />)
  // Serves as the assertion, since `getByText` throws when nothing matches.
  screen.getByText('This document leaves out 1 suggestion from Ask AI that you have not accepted.')
})
