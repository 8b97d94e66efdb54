/*
 * Works out why the chat cannot take a message or dictation at the moment, and explains the less
 * obvious reasons in a toast.
 */
import { toast } from '@/core/ui'
import type { Vantri } from '../../binding'
import { CHAT_CLOSED_TEXT } from '../reply/reply-status'
import type { Dictation } from '../../panel/chrome/composer'

export interface ChatFlags {
  isClosed: boolean
  isBusy: boolean
  isConnected: boolean
}

type BlockReason = 'empty' | 'closed' | 'listening' | 'transcribing' | 'busy' | 'not_connected'

/** Why nothing can be sent or dictated now, if anything. */
export function blockReasonOf(chat: ChatFlags, dictation: Dictation['status']): BlockReason | null {
  // The order sets which reason wins. A chat that is both closed and disconnected reports closed,
  // so the doctor is not told to press Retry.
  if (chat.isClosed) return 'closed'
  // A dictation status other than off is itself a reason, under the same name.
  if (dictation !== 'off') return dictation
  if (chat.isBusy) return 'busy'
  return chat.isConnected ? null : 'not_connected'
}

/** The other reasons are already visible in the composer. */
export function explainBlock(reason: BlockReason, { error }: Pick<Vantri, 'error'>): void {
  if (reason === 'not_connected')
    toast.info(
      error
        ? 'Ask AI is not connected. Press Retry in the chat.'
        : 'Ask AI is still connecting. Try again in a moment.',
    )
  if (reason === 'closed') toast.info(CHAT_CLOSED_TEXT)
}
