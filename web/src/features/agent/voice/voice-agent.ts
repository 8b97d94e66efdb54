/*
 * Runs one WebRTC call at a time and publishes its state as events. Connecting fetches
 * credentials, opens the microphone, gets the ICE servers, sends an offer with its candidates and
 * applies the answer; from then on the peer's events and the turn tracking move the state. The
 * current call object decides who may act: releasing it clears the field, aborts its signal and
 * closes its resources, so that work still waiting on it stops without touching a newer call.
 */
import { statusOf } from '../errors'
import type { ResourceManager } from '../rest/resource-manager'
import { EventEmitter } from '../transport/event-emitter'
import { VOICE_AGENT_STATE as STATE, VoiceTurns, type VoiceAgentState } from './voice-turns'

export const VOICE_AGENT_EVENTS = { STATE_CHANGED: 'voice:state_changed', ERROR: 'voice:error' } as const

interface VoiceEventMap {
  'voice:state_changed': [VoiceAgentState]
  'voice:error': [{ message: string; cause: unknown }]
}

export interface VoiceAgentConfig {
  /**
   * Called when a platform request fails with status 401, before the credentials are fetched
   * again. Without it the 401 ends the call.
   */
  handleRefresh?: () => Promise<unknown>
  /** Used instead of the platform's. */
  iceServers?: RTCIceServer[]
  /**
   * 3000 if left out.
   */
  iceGatheringTimeoutMs?: number
  /**
   * Compared with the mean frequency level (0 to 255) of both the user and the agent; 8 if left
   * out.
   */
  speakingThreshold?: number
}

export interface VoiceCredentials {
  sessionId: string
  sessionToken: string
}

type VoiceEndpoints = Pick<ResourceManager, 'getVoiceIceServers' | 'sendVoiceOffer'>

/** The resources of one `connect` call. Aborting it ends its negotiation and detaches its listeners. */
interface Call {
  ended: AbortController
  microphone?: MediaStream
  peer?: RTCPeerConnection
  channel?: RTCDataChannel
  pcId: string | null
}

const ICE_SERVERS_MAX_AGE_MS = 3_600_000
const MICROPHONE = {
  channelCount: 1,
  echoCancellation: true,
  noiseSuppression: true,
  autoGainControl: true,
  sampleRate: 16_000,
}

/** Waits for all candidates, but no longer than the limit: those gathered by then usually suffice. */
function gatherCandidates(peer: RTCPeerConnection, limitMs: number): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, limitMs)
    const check = () => {
      if (peer.iceGatheringState !== 'complete') return
      clearTimeout(timer)
      resolve()
    }
    peer.addEventListener('icegatheringstatechange', check)
    // Gathering may be complete already, and then no further event would come.
    check()
  })
}

/** A live, two-way spoken conversation with the agent over WebRTC. */
export class VoiceAgent {
  private readonly config: VoiceAgentConfig
  private readonly endpoints: VoiceEndpoints
  private readonly getCredentials: () => Promise<VoiceCredentials>
  private readonly events = new EventEmitter<VoiceEventMap>()
  private readonly turns: VoiceTurns
  private currentState: VoiceAgentState = STATE.IDLE
  /**
   * Kept apart from the state, which leaves "muted" when the agent starts to speak.
   */
  private muted = false
  /**
   * Compared by identity after a wait: a call that is no longer this one has been released.
   */
  private call: Call | null = null
  private player?: HTMLAudioElement
  private cachedIce?: { servers: RTCIceServer[]; fetchedAt: number }

  constructor(
    config: VoiceAgentConfig,
    endpoints: VoiceEndpoints,
    getCredentials: () => Promise<VoiceCredentials>,
  ) {
    this.config = config
    this.endpoints = endpoints
    this.getCredentials = getCredentials
    // The turns change the state through `setState`, so their changes are emitted as well.
    this.turns = new VoiceTurns(
      { get: () => this.currentState, set: (state) => this.setState(state) },
      config.speakingThreshold ?? 8,
    )
  }

  get state(): VoiceAgentState {
    return this.currentState
  }

  get isMuted(): boolean {
    return this.muted
  }

  /**
   * Bound, so both can be passed around without the agent.
   */
  readonly on = this.events.on.bind(this.events)
  readonly off = this.events.off.bind(this.events)

  /** Rejects only when there are no credentials; later failures end in the error state and an event. */
  async connect(): Promise<void> {
    this.releaseResources()
    const call: Call = (this.call = { ended: new AbortController(), pcId: null })
    const credentials = await this.getCredentials()
    // A disconnect or another `connect` came in the meantime; going on would put "connecting" over
    // the newer state.
    if (call !== this.call) return
    this.setState(STATE.CONNECTING)
    try {
      await this.negotiate(call, credentials)
    } catch (error) {
      // The microphone may have arrived after the call was released
      stopTracks(call.microphone)
      this.handleConnectionFailure(call, error)
    }
  }

  disconnect(): void {
    this.setState(STATE.DISCONNECTING)
    this.hangUp()
  }

  toggleMute(): void {
    const tracks = this.call?.microphone?.getAudioTracks() ?? []
    if (!tracks[0]) return
    // The first track decides for all of them: if it is enabled, the user becomes muted, otherwise
    // unmuted.
    this.muted = tracks[0].enabled
    for (const track of tracks) track.enabled = !this.muted
    // Otherwise a silence timer from before could still fire after a quick mute and unmute, and
    // move the state to "thinking".
    this.turns.endUserTurn()
    this.setState(this.muted ? STATE.MUTED : STATE.LISTENING)
  }

  reset(): void {
    // Leaves the error state after a failed call, whose resources are already released. It does
    // not end a call itself.
    this.setState(STATE.IDLE)
  }

  destroy(): void {
    // Removed first, so the change to idle below reaches nobody.
    this.events.removeAllListeners()
    this.hangUp()
  }

  private async negotiate(call: Call, credentials: VoiceCredentials): Promise<void> {
    const { signal } = call.ended
    // Retries a request once after a 401. The new credentials replace the parameter, which the
    // requests read when they run, so the retry and later requests use them. A second 401 is
    // thrown.
    const withRenewal = async <T>(request: () => Promise<T>): Promise<T> => {
      try {
        return await request()
      } catch (error) {
        if (statusOf(error) !== 401 || !this.config.handleRefresh || signal.aborted) throw error
        await this.config.handleRefresh()
        credentials = await this.getCredentials()
        return request()
      }
    }

    if (!navigator.mediaDevices)
      throw new Error(
        'Microphone access is not available. Please ensure you are using a secure (HTTPS) connection.',
      )
    // Stored on the call at once, so that `connect` can stop it even if the call was released
    // while the permission prompt was open.
    call.microphone = await navigator.mediaDevices.getUserMedia({ audio: MICROPHONE, video: false })
    // Throws if the call was released during the wait. `connect` catches it, and
    // `handleConnectionFailure` ignores it because the call is no longer current.
    signal.throwIfAborted()
    const iceServers = await withRenewal(() => this.getIceServers(credentials.sessionId))
    signal.throwIfAborted()
    const peer = this.createPeer(call, call.microphone, iceServers)
    // Setting the local description is what starts the gathering of candidates.
    await peer.setLocalDescription(await peer.createOffer())
    await gatherCandidates(peer, this.config.iceGatheringTimeoutMs ?? 3000)
    signal.throwIfAborted()
    // Read only now, because it contains the candidates gathered so far. They are not sent
    // separately, so the offer from `createOffer` would lack them.
    const { sdp, type } = peer.localDescription!
    const answer = await withRenewal(() => {
      const request_data = { session_id: credentials.sessionId, token: credentials.sessionToken }
      return this.endpoints.sendVoiceOffer({ sdp, type, pc_id: call.pcId, request_data })
    })
    signal.throwIfAborted()
    if (!answer) throw new Error('No answer received from voice offer')
    call.pcId = answer.pc_id
    await peer.setRemoteDescription({ sdp: answer.sdp, type: answer.type })
  }

  private async getIceServers(sessionId: string): Promise<RTCIceServer[]> {
    if (this.config.iceServers) return this.config.iceServers
    // Servers fetched at 0 are reused up to 3,599,999 ms and fetched again from 3,600,000 ms on.
    if (!this.cachedIce || Date.now() - this.cachedIce.fetchedAt >= ICE_SERVERS_MAX_AGE_MS) {
      const servers = (await this.endpoints.getVoiceIceServers(sessionId))?.ice_servers
      // Thrown before the cache is written, so an empty answer is not kept for an hour.
      if (!servers?.length) throw new Error('ICE servers response is empty')
      this.cachedIce = { servers, fetchedAt: Date.now() }
    }
    return this.cachedIce.servers
  }

  private createPeer(call: Call, microphone: MediaStream, iceServers: RTCIceServer[]): RTCPeerConnection {
    // Detaches the listeners when the call is released. Otherwise closing the channel there would
    // look like a failure.
    const untilEnded = { signal: call.ended.signal }
    const peer = (call.peer = new RTCPeerConnection({ iceServers, iceTransportPolicy: 'all' }))
    // The platform expects this channel; nothing is sent or read on it
    const channel = (call.channel = peer.createDataChannel('pipecat-events', { ordered: true }))
    const failWith = (text: string) => () => this.handleConnectionFailure(call, new Error(text))
    channel.addEventListener('open', () => console.info('[agent] Voice data channel open'), untilEnded)
    channel.addEventListener('close', failWith('Data channel closed'), untilEnded)
    channel.addEventListener('error', failWith('Data channel error'), untilEnded)
    // Tracks and channel must be added before the offer is created, or it would not include them.
    for (const track of microphone.getAudioTracks()) peer.addTrack(track, microphone)

    const startListening = () => {
      this.setState(STATE.LISTENING)
      this.turns.followUser(microphone)
    }
    const onConnectionState = () => {
      // "disconnected" is passed over, since a connection can recover from it. "failed" and
      // "closed" end in idle, without an error event.
      if (peer.connectionState === 'connected') startListening()
      else if (['failed', 'closed'].includes(peer.connectionState)) this.hangUp()
    }
    const onIceState = () => {
      const isUp = ['connected', 'completed'].includes(peer.iceConnectionState)
      // Either event may come first. The ICE one counts only while connecting, so a later change
      // does not interrupt a turn.
      if (isUp && this.currentState === STATE.CONNECTING) startListening()
      else if (peer.iceConnectionState === 'failed') this.hangUp()
    }
    peer.addEventListener('connectionstatechange', onConnectionState, untilEnded)
    peer.addEventListener('iceconnectionstatechange', onIceState, untilEnded)
    peer.addEventListener('track', ({ streams }) => streams[0] && this.play(streams[0]), untilEnded)
    return peer
  }

  private play(stream: MediaStream): void {
    // Created with the first remote track and reused by later calls.
    this.player ??= Object.assign(new Audio(), { autoplay: true })
    this.player.srcObject = stream
    this.turns.followAgent(stream)
  }

  /** Only the first failure of a call counts, and none after a disconnect. */
  private handleConnectionFailure(call: Call, cause: unknown): void {
    if (call !== this.call) return
    const message = 'Voice connection failed'
    console.error(`[agent] ${message}`, cause)
    // Done before the events, so listeners find the microphone off. It also clears the current
    // call, which silences further failures.
    this.releaseResources()
    this.setState(STATE.ERROR)
    this.events.emit(VOICE_AGENT_EVENTS.ERROR, { message, cause })
  }

  private hangUp(): void {
    this.releaseResources()
    this.setState(STATE.IDLE)
  }

  private releaseResources(): void {
    const { call } = this
    this.call = null
    this.muted = false
    this.turns.stop()
    // Must come before the closing below, so that no handler reacts to it.
    call?.ended.abort()
    stopTracks(call?.microphone)
    call?.channel?.close()
    call?.peer?.close()
    if (this.player) this.player.srcObject = null
  }

  private setState(state: VoiceAgentState): void {
    // Stored before the event, so a listener that reads `state` sees the new value.
    this.currentState = state
    this.events.emit(VOICE_AGENT_EVENTS.STATE_CHANGED, state)
  }
}

const stopTracks = (stream?: MediaStream) => stream?.getTracks().forEach((track) => track.stop())
