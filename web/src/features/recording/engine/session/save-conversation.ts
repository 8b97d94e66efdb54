import { SerialQueue } from '@common/serial-queue.ts'
import { sleep } from '@common/sleep.ts'
import { withAuthRetry } from '@/core/request'
import { sessionOf } from '@/core/store'
import { keepWhileSaving } from './later-changes'
import { scribeService } from '../scribe-service'

/** A slow request must not put back the id that a later one replaced. */
const saves = new SerialQueue()
const RETRY_DELAYS_MS = [2000, 10_000, 60_000]

/**
 * Stores the session's chat with the assistant at the service, so that reopening the session resumes it. It retries,
 * since nobody would notice a failure.
 */
export const saveConversation = (sessionId: string, conversationId: string) =>
  keepWhileSaving(sessionId, 'conversation_id', async () => {
    const save = () =>
      withAuthRetry(() => scribeService.setConversationId(sessionId, conversationId), 'patch conversation id')
    for (const delay of RETRY_DELAYS_MS) {
      const result = await saves.run(save)
      if (result.success) return result
      await sleep(delay)
      if (sessionOf(sessionId)?.conversation_id !== conversationId) return result
    }
    return saves.run(save)
  })
