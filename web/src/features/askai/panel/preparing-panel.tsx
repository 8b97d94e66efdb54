/*
 * Shows the chat's layout with a status line while nothing can be sent yet, and logs attempts to
 * use it.
 */
import { logAskAiEvent } from '@/core/telemetry'
import { AskAiComposer } from './chrome/composer'
import { AskAiThinkingStatus } from './chrome/thinking-status'
import { AskAiThread } from './chrome/thread'

/** A placeholder for the chat until the session's documents have loaded. */
export function AskAiPreparingPanel({ sessionId, canDictate }: { sessionId: string; canDictate: boolean }) {
  // Builds a handler that only logs. The value stays empty and typing is dropped, so Send is
  // disabled and `send_blocked` comes from pressing Enter.
  const blocked = (event: string) => () => logAskAiEvent(event, sessionId, { reason: 'preparing' })
  return (
    <AskAiThread
      empty={
        <div className="m-auto">
          <AskAiThinkingStatus label="Getting your session ready…" />
        </div>
      }
      dock={
        <AskAiComposer
          value=""
          onChange={() => {}}
          onSend={blocked('send_blocked')}
          isBusy={false}
          canDictate={canDictate}
          dictation={{ status: 'off', onStart: blocked('dictation_start_blocked') }}
        />
      }
    />
  )
}
