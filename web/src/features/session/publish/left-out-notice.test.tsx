import { render, screen } from '@testing-library/react'
import { it } from 'vitest'
import { useAppStore } from '@/core/store'
import { openNote, SESSION } from '@/features/askai/tools/tools.testing'
import { LeftOutNotices } from './left-out-notice'

it('names the note in which a letter from Ask AI waits, though another one is on screen', async () => {
  const note = openNote()
  await note.edit({ op: 'append', path: '/sections/-', text: '## Sick note\n\nRest for 3 days' })
  useAppStore.getState().setSessionV2Ui(SESSION, { selected_tab: 'prescription' })
  render(<LeftOutNotices sessionId={SESSION} />)
  screen.getByText('“Visit” leaves out 1 suggestion from Ask AI that you have not accepted.')
})
