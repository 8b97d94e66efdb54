/*
 * Drives one recording session at a time: start, pause, resume, stop, wait for the notes and show
 * them. Starting, pausing and resuming call the client first and change the state, timer and view
 * only once that succeeded; stopping shows the processing view first, because its calls take long.
 * Failures end in `showError`, and the page hears of the steps through its callbacks. `reset`
 * leads back to the collapsed state, from which a new session can start.
 */
import { messageOf } from '@common/error-text.ts'
import type { ZozivoZOV } from '../../sdk'
import type { ForwardedCalls } from '../forwarded-calls'
import { WidgetRenderer } from './renderer'
import { parseSessionData } from './session-notes'
import { WidgetStateMachine, type WidgetState } from './state-machine'
import { WidgetTimer } from './timer'
import type { PatientStartRequest, WidgetCallbacks, WidgetConfig } from './types'

/** What the widget needs of its client. */
export type WidgetClient = Pick<
  ForwardedCalls,
  'startRecordingV2' | 'pauseRecording' | 'resumeRecording' | 'endRecording' | 'getSessionStatus'
> & { quorvelClient: Pick<ZozivoZOV, 'isRecording' | 'getCurrentSession'> }

/**
 * In milliseconds: an interval of 3 seconds and a limit of 2 minutes, handed to `getSessionStatus`
 * once the recording has ended.
 */
const polling = { intervalMs: 3000, timeoutMs: 120_000 }

/** Records a patient's consultation from a small floating view, and shows its notes. */
export class WidgetManager {
  /**
   * Empty until a start succeeds, and cleared again by `reset`.
   */
  currentTxnId = ''
  isProcessing = false
  /**
   * True while the client's start call is pending. The state is still 'collapsed' then, so the
   * state machine alone couldn't refuse a second start.
   */
  isStarting = false
  private readonly client: WidgetClient
  private readonly config: WidgetConfig
  private readonly states = new WidgetStateMachine()
  private readonly renderer: WidgetRenderer
  private readonly timer: WidgetTimer
  /**
   * Never set back to false. It is checked after the awaits, since the widget may have been
   * destroyed meanwhile and must then neither render nor notify.
   */
  private destroyed = false

  constructor(client: WidgetClient, config: WidgetConfig) {
    this.client = client
    this.config = config
    this.renderer = new WidgetRenderer({
      zIndex: config.zIndex ?? 9999,
      position: config.position ?? {},
      orientation: config.orientation ?? 'horizontal',
      actions: {
        pause: () => this.pause(),
        resume: () => this.resume(),
        stop: () => void this.stop(),
        close: () => this.close(),
        retry: () => this.retry(),
      },
    })
    this.timer = new WidgetTimer((text) => this.renderer.updateTimer(text))
    this.renderer.renderState('collapsed')
  }

  async startForPatient(request: PatientStartRequest): Promise<void> {
    if (this.isStarting) {
      this.notify('onError', {
        error_code: 'session_starting',
        message: 'A session is already being started.',
      })
      return
    }
    // A finished or failed session makes way for the new one, so the user needn't close it first.
    if (this.states.current === 'done' || this.states.current === 'error') this.reset()
    if (this.states.current !== 'collapsed') {
      const message = `Cannot start: a recording session is already active (txn_id: ${this.currentTxnId}).`
      this.notify('onError', { error_code: 'session_active', message })
      return
    }
    // Set before the await, so a second call made while the first is pending is turned away above.
    this.isStarting = true
    try {
      const result = await this.client.startRecordingV2(this.optionsFor(request))
      if (this.destroyed) return
      if (!result.ok) {
        this.showError(result.error_code, result.message)
        return
      }
      // An empty or missing id in the result falls back to the requested one.
      this.currentTxnId = result.txn_id || request.txn_id
      this.show('recording')
      // Comes after `show`, which renders whatever time the timer last held. `start` sets it to
      // zero and ticks at once, and that tick needs the new pill in place to write '0:00'.
      this.timer.start()
      this.notify('onRecordingStart', { txn_id: this.currentTxnId })
    } catch (error) {
      this.showError('unexpected_error', messageOf(error, 'Failed to start recording'))
    } finally {
      this.isStarting = false
    }
  }

  destroy(): void {
    // The flag comes first, so that calls still pending return without touching the removed view.
    this.destroyed = true
    this.timer.stop()
    this.renderer.destroy()
    this.states.reset()
  }

  private pause(): void {
    if (!this.states.canTransition('paused')) return
    const result = this.client.pauseRecording()
    if (!result.ok) {
      this.showError(result.error_code, result.message)
      return
    }
    // Paused before rendering, so that the new pill and the event both get the frozen time.
    this.timer.pause()
    this.show('paused')
    this.notify('onRecordingPause', {
      txn_id: this.currentTxnId,
      duration: this.timer.getDurationSeconds(),
    })
  }

  private resume(): void {
    // `canTransition('recording')` would not do here, because it also holds for 'collapsed' and
    // 'error'.
    if (this.states.current !== 'paused') return
    const result = this.client.resumeRecording()
    if (!result.ok) {
      this.showError(result.error_code, result.message)
      return
    }
    this.timer.resume()
    this.show('recording')
    this.notify('onRecordingResume', { txn_id: this.currentTxnId })
  }

  private async stop(): Promise<void> {
    if (this.isProcessing || !this.states.canTransition('processing')) return
    const txn_id = this.currentTxnId
    this.isProcessing = true
    // Fixes the duration before the slow calls below, so it includes neither the processing nor
    // the pauses. Parts of a second are dropped: 65.9 seconds are reported as 65.
    const duration = this.timer.stop()
    this.show('processing')
    this.notify('onRecordingStop', { txn_id, duration })
    try {
      const ended = await this.client.endRecording(txn_id)
      if (this.destroyed) return
      if (!ended.ok) {
        this.showError(ended.error_code, ended.message)
        return
      }
      this.notify('onProcessingStart', { txn_id })
      const status = await this.client.getSessionStatus(txn_id, { poll: polling })
      if (this.destroyed) return
      if (!status.success) {
        this.showError(status.error.code || 'processing_failed', status.error.message || 'Processing failed')
        return
      }
      const sessionData = status.data
      // The status request succeeded at this point, but the session it describes may still have
      // failed.
      if (sessionData.status === 'failed' || sessionData.status === 'expired') {
        this.showError('processing_failed', sessionData.error?.message || 'Processing failed')
        return
      }
      const results = await parseSessionData(sessionData)
      if (this.destroyed) return
      // Bypasses `show`, because the view depends on the results: the panel appears with a
      // transcript or notes, otherwise just the pill.
      this.states.transition('done')
      if (results.transcript || results.notesHtml) this.renderer.renderDoneExpanded(results)
      else this.renderer.renderState('done')
      this.notify('onProcessingComplete', { txn_id, sessionData })
    } catch (error) {
      this.showError('processing_error', messageOf(error, 'Processing failed'))
    } finally {
      this.isProcessing = false
    }
  }

  private close(): void {
    // Read before `reset` clears it, as the event still needs it.
    const txn_id = this.currentTxnId
    this.reset()
    this.notify('onWidgetClose', { txn_id })
  }

  private retry(): void {
    this.reset()
  }

  private reset(): void {
    // Must run while `currentTxnId` still holds the id, which it compares with that of the live
    // session.
    this.endLeftRecording()
    this.timer.stop()
    this.states.reset()
    this.renderer.renderState('collapsed')
    this.currentTxnId = ''
    this.isProcessing = false
    this.isStarting = false
  }

  /** After a failed pause or resume the recording is still live; without the widget nobody could end it. */
  private endLeftRecording(): void {
    const { quorvelClient } = this.client
    const session = quorvelClient.isRecording() && quorvelClient.getCurrentSession()?.session_id
    // A live session with another id is left running, since it isn't the one this widget shows.
    if (session && session === this.currentTxnId) void this.client.endRecording()
  }

  private show(state: WidgetState): void {
    // Throws on a change that the table doesn't allow, before anything is rendered, so the view
    // can't get ahead of the state.
    this.states.transition(state)
    this.renderer.renderState(state, { time: this.timer.getFormatted() })
  }

  private showError(error_code = 'unknown_error', message = ''): void {
    if (this.destroyed) return
    this.timer.stop()
    // If rendering the results throws, the state is already 'done', which has no way to 'error'.
    // Without the check, `transition` would throw and the page would get no `onError`.
    if (this.states.canTransition('error')) this.states.transition('error')
    this.renderer.renderState('error', { error: message })
    this.notify('onError', { error_code, message })
  }

  /** An exception in the page's callback must not interrupt the recording. */
  private notify<Name extends keyof WidgetCallbacks>(
    name: Name,
    event: Parameters<NonNullable<WidgetCallbacks[Name]>>[0],
  ): void {
    try {
      ;(this.config.callbacks?.[name] as ((event: unknown) => void) | undefined)?.(event)
    } catch (error) {
      console.error(`[NalvoScribe Widget] Callback error in '${name}':`, error)
    }
  }

  /**
   * Combines the configured defaults with the request. The conditional spreads leave absent fields
   * out instead of passing them as undefined. An age of 46 becomes '46', and 0 is kept as '0',
   * because only undefined counts as absent.
   */
  private optionsFor(request: PatientStartRequest) {
    const { output_format_template, mode, input_language, model_type } = this.config.sessionDefaults
    const { txn_id, patient_details: patient, additional_data } = request
    return {
      templates: output_format_template.map(({ template_id }) => template_id),
      sessionMode: mode,
      languageHint: input_language,
      model: model_type,
      sessionId: txn_id,
      ...(patient && {
        patientDetails: {
          name: patient.username,
          ...(patient.age !== undefined && { age: String(patient.age) }),
          ...(patient.biologicalSex !== undefined && { gender: patient.biologicalSex }),
        },
      }),
      ...(additional_data && { additionalData: additional_data }),
    }
  }
}
