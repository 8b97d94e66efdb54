/*
 * Checks the end of a thread whose last message is a user message with no text and no files while
 * the progress is interrupted. The failure must land on an item of its own, and the answer above
 * must stay done.
 */
import { expect, it } from 'vitest'
import type { ChatMessage } from '../../binding'
import { buildThreadItems, createItemMapper } from './thread-items'

it('never calls the answer before a lost voice message interrupted', () => {
  const messages: ChatMessage[] = [
    { id: '1', role: 'user', content: 'How much?', isStored: false },
    { id: '2', role: 'assistant', content: '5 mg', isStored: false },
    { id: '3', role: 'user', content: '', isStored: false },
  ]
  const lost = { status: 'interrupted', failureKind: 'stalled', failedTries: 1 } as const
  expect(buildThreadItems(messages, createItemMapper([]), [], lost, false).slice(1)).toMatchObject([
    { reply: { text: '5 mg', status: 'done' } },
    { reply: { text: '', status: 'interrupted' } },
  ])
})
