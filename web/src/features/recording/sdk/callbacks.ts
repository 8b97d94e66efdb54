/*
 * Carries events from the parts of the SDK to the application's handlers. The send functions build
 * a payload with a timestamp and hand it to a sink; a session's sink adds the id and forwards to
 * the sink that it wraps, usually the registry. Everything runs synchronously, so the handlers
 * finish before the sender continues.
 */
import type { ScribeErrorCode } from './errors'
import type { CallbackName, CallbackPayloads, ErrorEventType, EventsByCallback } from './types'

type Handler<Name extends CallbackName> = (payload: CallbackPayloads[Name]) => void

/** Where the parts of the SDK send their events: the registry, or a wrapper that adds the session id. */
export interface EventSink {
  dispatch<Name extends CallbackName>(name: Name, payload: CallbackPayloads[Name]): void
  hasHandlers(name: CallbackName): boolean
}

export class CallbackRegistry implements EventSink {
  /**
   * Handler<never> lets handlers of different payloads share one map. The cast in dispatch holds
   * because register ties each handler's type to its name.
   */
  private readonly handlers = new Map<CallbackName, Set<Handler<never>>>()

  register<Name extends CallbackName>(name: Name, handler: Handler<Name>): void {
    const known = this.handlers.get(name)
    if (known) known.add(handler)
    else this.handlers.set(name, new Set([handler]))
  }

  /**
   * Needs the same function object that was registered; an equal copy removes nothing.
   */
  remove<Name extends CallbackName>(name: Name, handler: Handler<Name>): void {
    this.handlers.get(name)?.delete(handler)
  }

  removeAll(name?: CallbackName): void {
    if (name) this.handlers.delete(name)
    else this.handlers.clear()
  }

  dispatch<Name extends CallbackName>(name: Name, payload: CallbackPayloads[Name]): void {
    // Loops over a copy, so a handler that adds or removes handlers doesn't change who receives
    // this event.
    for (const handler of Array.from(this.handlers.get(name) ?? [])) {
      try {
        ;(handler as Handler<Name>)(payload)
      } catch (error) {
        console.error(`[ZozivoZOV] Error in '${name}' callback handler:`, error)
      }
    }
  }

  hasHandlers(name: CallbackName): boolean {
    // Checks the size because remove can leave an empty set behind.
    return (this.handlers.get(name)?.size ?? 0) > 0
  }
}

/** Marks every event with the session that it belongs to. */
export function eventsOfSession(events: EventSink, sessionId: string): EventSink {
  return {
    // The payload is copied, not changed, and 'onTokenRequired' goes through without a session id.
    dispatch: (name, payload) =>
      events.dispatch(name, name === 'onTokenRequired' ? payload : { ...payload, sessionId }),
    hasHandlers: (name) => events.hasHandlers(name),
  }
}

/** `sendEvent(events, 'onUploadEvent', 'failed', { fileName, error })` */
export function sendEvent<Name extends keyof EventsByCallback, Type extends keyof EventsByCallback[Name]>(
  events: EventSink,
  name: Name,
  type: Type,
  ...[data]: EventsByCallback[Name][Type] extends undefined ? [] : [data: EventsByCallback[Name][Type]]
): void {
  // Without data the key is left out altogether, instead of being present as undefined.
  const payload = { type, timestamp: now(), ...(data !== undefined && { data }) }
  events.dispatch(name, payload as unknown as CallbackPayloads[Name])
}

export function sendError(
  events: EventSink,
  type: ErrorEventType,
  code: ScribeErrorCode,
  message: string,
): void {
  events.dispatch('onError', { type, timestamp: now(), error: { code, message } })
}

const now = () => new Date().toISOString()
