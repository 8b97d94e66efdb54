import { afterAll, beforeAll, expect, it } from 'vitest'
import { SAMPLE_TRANSCRIPT } from '@services/agent/conversation.ts'
import { AgentPlatform } from '@services/agent/index.ts'
import { startServices, type ServicesServer } from '@services/server.ts'
import { openSdkPages, type SdkPages } from './harness/sdk-pages.ts'
import { until } from './harness/until.ts'

interface Clip {
  /**
   * Base64 text of the encoded sound.
   */
  audio: string
  format: string
  duration: number
}
/** The part of the page's agent client that these tests use. */
declare const sdk: {
  startSession(): Promise<unknown>
  sendMessage(message: { audio: Clip }): void
  on(event: string, listener: (event: { data: { text: string } }) => void): void
  startRecording(handlers: { onChunks: (clip: Clip) => void }): Promise<void>
  endRecording(): void
  getRecordingStream(): MediaStream
  voice: { state: string; connect(): Promise<void>; disconnect(): void; toggleMute(): void }
}
/**
 * Exists in the agent's page once it has answered an offer. `speak(0)` is silence.
 */
declare const peer: { connection: RTCPeerConnection; speak(gain: number): void }

const agent = new AgentPlatform()
let services: ServicesServer
let pages: SdkPages
beforeAll(async () => {
  // Port 0 lets the system pick a free port, so the address is read from `services.url`
  // afterwards.
  services = await startServices({ services: [agent], port: 0 })
  pages = await openSdkPages('agent-page.html', () => 'sdk' in window)
})
afterAll(async () => {
  // The pages talk to the server, so they are closed before it.
  await pages.close()
  await services.close()
})

it('records a voice message that the platform receives as playable audio', async () => {
  const page = await pages.open(services.url)
  const result = await page.evaluate(async () => {
    // The listener is added before the session starts, so the transcript cannot arrive unheard.
    const transcript = new Promise((resolve) => sdk.on('audio_transcript', ({ data }) => resolve(data.text)))
    await sdk.startSession()
    await sdk.startRecording({ onChunks: (audio) => sdk.sendMessage({ audio }) })
    // Keeps hold of the track while recording, to see later whether the microphone was released.
    const [track] = sdk.getRecordingStream().getTracks()
    // Record for this long
    await new Promise((resolve) => setTimeout(resolve, 2000))
    sdk.endRecording()
    // The properties are evaluated in order, so the track's state is read after the transcript has
    // arrived.
    return { transcript: await transcript, microphone: track!.readyState }
  })
  expect(result).toEqual({ transcript: SAMPLE_TRANSCRIPT, microphone: 'ended' })

  const clip = agent.received.find(({ ct }) => ct === 'audio')?.data as unknown as Clip
  expect(clip.format).toMatch(/^audio\/mp4/)
  // Decoding in the browser proves that the clip is playable. `atob` gives one character per byte:
  // "AAE=" becomes the bytes 0 and 1.
  const seconds = await page.evaluate(async (base64) => {
    const bytes = Uint8Array.from(atob(base64), (char) => char.charCodeAt(0))
    return (await new AudioContext().decodeAudioData(bytes.buffer)).duration
  }, clip.audio)
  // Far below the two seconds recorded, because the test asks for real sound and not for an exact
  // length.
  expect(seconds).toBeGreaterThan(0.2)
})

it('talks to a WebRTC peer in voice mode', async () => {
  // The first page is the client under test, and the second plays the agent at the other end of
  // the call.
  const [page, agentPage] = await Promise.all([pages.open(services.url), pages.open(services.url)])
  // Audio only plays in a page that was clicked
  for (const each of [page, agentPage]) await each.click('p')
  // The offer reaches the second page through this callback, and the returned answer goes back the
  // same way.
  agent.answerVoiceOffer = ({ sdp }) =>
    agentPage.evaluate(async (sdp) => {
      // With the microphone permission a page offers its real addresses, not mDNS names
      await navigator.mediaDevices.getUserMedia({ audio: true })
      const context = new AudioContext()
      // The gain starts at 0, so the track exists from the first moment but is silent until
      // `speak` raises it.
      const [voice, volume] = [
        new OscillatorNode(context, { type: 'sawtooth' }),
        new GainNode(context, { gain: 0 }),
      ]
      // `connect` returns the node it connected to, so the chain ends at the destination node,
      // which holds the stream.
      const { stream } = voice.connect(volume).connect(context.createMediaStreamDestination()) as never
      voice.start()
      const connection = new RTCPeerConnection()
      // The offer must be set first: `setLocalDescription` without an argument then creates an
      // answer.
      await connection.setRemoteDescription({ type: 'offer', sdp })
      connection.addTrack((stream as MediaStream).getTracks()[0]!, stream)
      await connection.setLocalDescription()
      // The answer is sent once, so it has to wait until its text lists the addresses that were
      // gathered.
      while (connection.iceGatheringState !== 'complete')
        await new Promise((resolve) => setTimeout(resolve, 20))
      Object.assign(window, { peer: { connection, speak: (gain: number) => (volume.gain.value = gain) } })
      return { type: 'answer', sdp: connection.localDescription!.sdp }
    }, sdp)
  const reaches = (state: string) =>
    until(`the state "${state}"`, async () => (await page.evaluate(() => sdk.voice.state)) === state, 30_000)

  await page.evaluate(() => sdk.voice.connect())
  await reaches('listening')
  await agentPage.evaluate(() => peer.speak(0.5))
  await reaches('speaking')
  await agentPage.evaluate(() => peer.speak(0))
  await reaches('listening')
  await page.evaluate(() => sdk.voice.toggleMute())
  await reaches('muted')
  await page.evaluate(() => sdk.voice.disconnect())
  await reaches('idle')
  // The state is read from the data channel's transport. Without a data channel `sctp` is null,
  // and this wait would run out.
  await until('the peer to notice', () => agentPage.evaluate(() => peer.connection.sctp?.state === 'closed'))
})
