/*
 * Carries an agent session over plain HTTP: each envelope is a POST, and the answer to a chat
 * message is read from the response as it arrives. Chat messages share one abort controller, so a
 * new one cancels the reply still being read, while side posts run next to it. Each object found
 * in the stream goes to the base class for parsing and delivery. Failures reach the error callback
 * and leave the transport open; only `close` ends it, for good.
 */
import { repeatAfterRefresh } from '@common/repeat-after-refresh.ts'
import { APIError, ConnectionError, normalizeError } from '../errors'
import { SOCKET_CONTENT_TYPES, SOCKET_EVENTS, type AgentEnvelope } from '../protocol/envelope'
import { DEFAULT_CHANNEL } from '../protocol/vocabulary'
import { BaseConnection, ConnectionStatus } from './base-connection'
import { JsonObjectSplitter } from './json-object-splitter'

/** Keep-alives and client-tool replies belong to the running reply, so they must not abort it. */
const isSidePost = ({ ev, ct }: AgentEnvelope) =>
  ev === SOCKET_EVENTS.PING ||
  ev === SOCKET_EVENTS.PONG ||
  (ev === SOCKET_EVENTS.CHAT && ct === SOCKET_CONTENT_TYPES.MCP)

/** Posts each envelope, and reads the reply's envelopes from the streamed response. */
export class SSEConnection extends BaseConnection {
  private connected = true
  private activeStreamController: AbortController | null = null
  private openTimer?: ReturnType<typeof setTimeout>

  /** There is no handshake: the transport counts as open on the next turn of the event loop. */
  override onOpen(callback: () => void): void {
    // A second registration replaces a callback that is still pending, so just one of them runs.
    clearTimeout(this.openTimer)
    if (this.connected) this.openTimer = setTimeout(callback)
  }

  /**
   * A closed transport is reported here, not thrown as the socket does. The promises can be left
   * unawaited because both methods catch their own failures.
   */
  sendMessage(envelope: AgentEnvelope): void {
    if (!this.connected)
      this.errorCallback?.(
        new ConnectionError('SSE connection is not open', { context: { stage: 'sendMessage' } }),
      )
    else if (isSidePost(envelope)) void this.postSideChannel(envelope)
    else void this.streamChat(envelope)
  }

  close(): void {
    this.connected = false
    clearTimeout(this.openTimer)
    // Stops the chat reply only; a side post already under way runs to its end.
    this.activeStreamController?.abort()
    this.activeStreamController = null
    this.updateStatus(ConnectionStatus.NOT_CONNECTED)
  }

  isConnected(): boolean {
    return this.connected
  }

  private async postSideChannel(envelope: AgentEnvelope): Promise<void> {
    try {
      const response = await this.post(envelope)
      if (!response.ok)
        throw APIError.generate(response.status, { error: {} }, 'Failed to send client-tool reply')
      // The answer to a side post is not needed, and cancelling its body releases the connection
      // without reading it.
      await response.body?.cancel()
    } catch (error) {
      this.report(error, 'Client-tool reply failed', 'postSideChannel')
    }
  }

  private async streamChat(envelope: AgentEnvelope): Promise<void> {
    this.activeStreamController?.abort()
    const controller = (this.activeStreamController = new AbortController())
    try {
      const response = await this.post(envelope, controller.signal)
      if (!response.ok || !response.body) {
        // An error page that is not JSON becomes an empty object, so the HTTP status is still
        // reported instead of a parse failure.
        const body: unknown = await response.json().catch(() => ({}))
        throw APIError.generate(response.status, body, 'Failed to send message to http stream')
      }
      await this.readReply(response.body, controller.signal)
    } catch (error) {
      // An aborted stream was ended by `close` or by a newer message, which is no failure to
      // report.
      if (!controller.signal.aborted) this.report(error, 'SSE chat stream failed', 'streamChat')
    } finally {
      // A replaced stream gets here after its successor has stored its own controller. Clearing
      // without the comparison would leave the newer reply impossible to abort.
      if (this.activeStreamController === controller) this.activeStreamController = null
    }
  }

  private async readReply(body: ReadableStream<Uint8Array>, signal: AbortSignal): Promise<void> {
    const reader = body.getReader()
    const decoder = new TextDecoder()
    // Made anew for each reply, so an object cut off in one cannot spoil the next. The decoder
    // likewise holds back a character split between two reads.
    const splitter = new JsonObjectSplitter()
    for (let read = await reader.read(); !read.done; read = await reader.read())
      for (const objStr of splitter.extractJsonObjects(decoder.decode(read.value, { stream: true }))) {
        // One read can hold several objects, and the handler of the first may send a message or
        // close the transport. The signal is checked before each delivery, so the rest of the old
        // reply is dropped.
        signal.throwIfAborted()
        this.receive(objStr, 'Failed to parse incoming SSE object', { stage: 'extractJsonObjects', objStr })
      }
  }

  private post(envelope: AgentEnvelope, signal?: AbortSignal): Promise<Response> {
    const { serverUrl, auth, agentId, channel = DEFAULT_CHANNEL } = this.config
    const url = new URL(serverUrl)
    // Keeps the path of the server URL and avoids a double slash: `/base/` with session `s` gives
    // `/base/vantri/session/s/chat`.
    url.pathname = `${url.pathname.replace(/\/$/, '')}/vantri/session/${encodeURIComponent(auth.sessionId)}/chat`
    return repeatAfterRefresh({
      // The request is built inside the function, so a repeated call reads the token again and
      // sends the refreshed one.
      send: () =>
        fetch(url, {
          method: 'POST',
          headers: {
            'Content-Type': 'application/json',
            Accept: 'text/event-stream',
            Authorization: `Bearer ${auth.getToken()}`,
            'x-agent-id': agentId,
            'x-channel': channel,
          },
          body: JSON.stringify(envelope),
          credentials: 'include',
          signal,
        }),
      statusOf: (response) => response.status,
      // Without a handler, or when it returns no token, the refresh counts as failed.
      refresh: async () => Boolean(await auth.onUnauthorized?.()),
    })
  }

  /**
   * An `APIError` passes unchanged and so keeps its status; anything else is wrapped as a
   * `ConnectionError`.
   */
  private report(error: unknown, fallback: string, stage: string): void {
    this.errorCallback?.(
      error instanceof APIError
        ? error
        : normalizeError(error, ConnectionError, fallback, { context: { stage } }),
    )
  }
}
