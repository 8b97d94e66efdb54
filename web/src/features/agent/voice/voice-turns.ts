/*
 * Turns loudness verdicts that arrive on each animation frame into state changes. The
 * conversation's state belongs to the caller and is read afresh for each verdict; only the user's
 * unfinished turn and its silence timer are kept here. Sound and then silence from the user lead
 * to "thinking", sound from the agent to "speaking", and its silence back to "listening".
 */
import { VoiceAudioAnalyser } from './voice-audio-analyser'

export const VOICE_AGENT_STATE = {
  IDLE: 'idle',
  CONNECTING: 'connecting',
  CONNECTED: 'connected',
  LISTENING: 'listening',
  THINKING: 'thinking',
  SPEAKING: 'speaking',
  MUTED: 'muted',
  DISCONNECTING: 'disconnecting',
  ERROR: 'error',
} as const
export type VoiceAgentState = (typeof VOICE_AGENT_STATE)[keyof typeof VOICE_AGENT_STATE]

/** After this much silence the user has finished, and the agent is expected to answer. */
const END_OF_TURN_MS = 600

interface StateAccess {
  get: () => VoiceAgentState
  set: (state: VoiceAgentState) => void
}

/** Derives whose turn it is (listening, thinking, speaking) from the audio levels of both sides. */
export class VoiceTurns {
  private readonly local = new VoiceAudioAnalyser()
  private readonly remote = new VoiceAudioAnalyser()
  private readonly state: StateAccess
  private readonly threshold: number
  private isUserSpeaking = false
  private silenceTimer?: ReturnType<typeof setTimeout>

  constructor(state: StateAccess, threshold: number) {
    this.state = state
    this.threshold = threshold
  }

  followUser(stream: MediaStream): void {
    this.local.start(stream, this.threshold, (isSpeaking) => this.onUserLevel(isSpeaking))
  }

  followAgent(stream: MediaStream): void {
    this.remote.start(stream, this.threshold, (isSpeaking) => this.onAgentLevel(isSpeaking))
  }

  endUserTurn(): void {
    clearTimeout(this.silenceTimer)
    this.silenceTimer = undefined
    this.isUserSpeaking = false
  }

  stop(): void {
    this.local.stop()
    this.remote.stop()
    this.endUserTurn()
  }

  private onUserLevel(isSpeaking: boolean): void {
    const state = this.state.get()
    // While the agent speaks or the user is muted, the user's level has no effect.
    if (state !== 'listening' && state !== 'thinking') return
    if (isSpeaking) {
      // A loud frame cancels the running silence, so a pause of 599 ms does not end the turn.
      this.endUserTurn()
      this.isUserSpeaking = true
      if (state === 'thinking') this.state.set('listening')
    } else if (this.isUserSpeaking)
      this.silenceTimer ??= setTimeout(() => {
        this.endUserTurn()
        // The state may have changed while the timer ran.
        if (this.state.get() === 'listening') this.state.set('thinking')
      }, END_OF_TURN_MS)
  }

  private onAgentLevel(isSpeaking: boolean): void {
    if (isSpeaking) this.endUserTurn()
    // Silence during "thinking" changes nothing, so the state waits there for the agent's first
    // sound.
    if (isSpeaking !== (this.state.get() === 'speaking'))
      this.state.set(isSpeaking ? 'speaking' : 'listening')
  }
}
