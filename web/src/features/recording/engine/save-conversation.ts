import { SerialQueue } from '@common/serial-queue.ts'
import { withAuthRetry } from '@/core/request'
import { keepWhileSaving } from './later-changes'
import { scribeService } from './scribe-service'

/** A slow request must not put back the id that a later one replaced. */
const saves = new SerialQueue()

/** Stores the session's chat with the assistant at the service, so that reopening the session resumes it. */
export const saveConversation = (sessionId: string, conversationId: string) =>
  keepWhileSaving(sessionId, 'conversation_id', () =>
    saves.run(() =>
      withAuthRetry(
        () => scribeService.setConversationId(sessionId, conversationId),
        'patch conversation id',
      ),
    ),
  )
