import type {
  BridgeObjects,
  ScribeStatus,
  SetupPayload,
  AppointmentStartRequest,
  TrayAppointment,
} from '@bridge/contract.ts'
import { hostMember, nothing } from './bridge'

type ScribeApi = BridgeObjects['scribeApi']

/**
 * The page's side of the host's recording control. Without a desktop host, the page may run in a frame of another page
 * of its own origin: start, stop and setup then come as window messages, and the phase is reported back as one.
 */
export interface HostBridgeAdapter {
  /** `hadFocus` is whether the window was in front when the doctor asked for the recording. */
  onStart(handler: (hadFocus: boolean) => void): () => void
  onPause(handler: () => void): () => void
  onResume(handler: () => void): () => void
  onStop(handler: () => void): () => void
  /** An earlier setup message is replayed immediately. */
  onSetup(handler: (setup: SetupPayload) => void): () => void
  /** The handler must return the current status synchronously. */
  onGetStatusRequest(handler: () => ScribeStatus): () => void
  onViewTransaction(handler: (id: string) => void): () => void
  onStartWithAppointment(handler: (appointment: AppointmentStartRequest) => void): () => void

  updateStatus: ScribeApi['updateStatus']
  notifyProcessingCompleted: ScribeApi['notifyProcessingCompleted']
  notifySessionDiscarded: ScribeApi['notifySessionDiscarded']
  notifyError: ScribeApi['notifyError']
  notifyRendererReady: ScribeApi['notifyRendererReady']
  sendAppointments(appointments: TrayAppointment[]): void
  reportStatus(status: string): void
}

export const hostBridge: HostBridgeAdapter = {
  onStart: (handler) =>
    hostMember('scribeApi', 'onStartRequest')?.(handler) ??
    subscribeWithoutRemoval(hostMember('scribeApi', 'onStart'), () => handler(document.hasFocus())) ??
    onWindowMessage('scribe:start', () => handler(document.hasFocus())),
  onStop: (handler) =>
    hostMember('scribeApi', 'onStopRequest')?.(handler) ??
    subscribeWithoutRemoval(hostMember('scribeApi', 'onStop'), handler) ??
    onWindowMessage('scribe:stop', () => handler()),
  onSetup: (handler) =>
    hostMember('scribeApi', 'onSetupScribeApp')?.(handler) ??
    onWindowMessage('scribe:setup', (payload) => handler(payload as SetupPayload)),
  onPause: (handler) => hostMember('scribeApi', 'onPauseRequest')?.(handler) ?? nothing,
  onResume: (handler) => hostMember('scribeApi', 'onResumeRequest')?.(handler) ?? nothing,
  onGetStatusRequest: (handler) =>
    hostMember('scribeApi', 'onGetStatusRequest')?.(() => handler()) ?? nothing,
  onViewTransaction: (handler) => hostMember('scribeApi', 'onViewTransaction')?.(handler) ?? nothing,
  onStartWithAppointment: (handler) =>
    hostMember('scribeApi', 'onStartWithAppointmentRequest')?.(handler) ?? nothing,

  updateStatus: (phase, sessionId) => hostMember('scribeApi', 'updateStatus')?.(phase, sessionId),
  notifyProcessingCompleted: (transactionId, status) =>
    hostMember('scribeApi', 'notifyProcessingCompleted')?.(transactionId, status),
  notifySessionDiscarded: () => hostMember('scribeApi', 'notifySessionDiscarded')?.(),
  notifyError: (code, message) => hostMember('scribeApi', 'notifyError')?.(code, message),
  notifyRendererReady: () => hostMember('scribeApi', 'notifyRendererReady')?.(),
  sendAppointments: (appointments) => hostMember('scribeApi', 'sendAppointments')?.(appointments),

  reportStatus(status) {
    hostMember('scribeApi', 'reportStatus')?.(status)
    window.parent.postMessage({ source: 'scribe-web', type: 'scribe:status', status }, window.location.origin)
  },
}

/** Other embedding hosts accept a handler, but have no way to unsubscribe. */
function subscribeWithoutRemoval(
  subscribe: ((handler: () => void) => void) | undefined,
  handler: () => void,
) {
  if (!subscribe) return undefined
  subscribe(handler)
  return nothing
}

function onWindowMessage(type: string, handler: (payload: unknown) => void): () => void {
  const listener = (event: MessageEvent<unknown>) => {
    if (event.origin !== window.location.origin) return
    const message = event.data as { type?: unknown; payload?: unknown } | null
    if (typeof message === 'object' && message?.type === type) handler(message.payload)
  }
  window.addEventListener('message', listener)
  return () => window.removeEventListener('message', listener)
}
