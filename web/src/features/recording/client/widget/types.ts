/*
 * Declares what the page hands to the widget, namely its configuration and the request for a
 * session, and the events it gets back.
 */
import type { GetSessionStatusResponse } from '../../sdk'

export interface WidgetPosition {
  top?: number
  bottom?: number
  left?: number
  right?: number
}

export interface WidgetConfig {
  enabled: boolean
  /** Defaults to 9999. */
  zIndex?: number
  /** Pixels from the window's edges. Defaults to 20 from the bottom and the right. */
  position?: WidgetPosition
  /**
   * Defaults to 'horizontal'.
   */
  orientation?: 'horizontal' | 'vertical'
  callbacks?: WidgetCallbacks
  /**
   * Used for each session that the widget starts; the request adds the id, the patient and
   * additional data.
   */
  sessionDefaults: {
    output_format_template: { template_id: string }[]
    mode: string
    input_language: string[]
    model_type: string
  }
}

interface WithSession {
  txn_id: string
}

/** Durations are whole seconds. */
export interface WidgetCallbacks {
  onRecordingStart?: (event: WithSession) => void
  onRecordingPause?: (event: WithSession & { duration: number }) => void
  onRecordingResume?: (event: WithSession) => void
  /**
   * Sent before the client is asked to end the recording; `onProcessingStart` follows once that
   * succeeded.
   */
  onRecordingStop?: (event: WithSession & { duration: number }) => void
  onProcessingStart?: (event: WithSession) => void
  /**
   * Also sent when the session has neither a transcript nor notes to show.
   */
  onProcessingComplete?: (event: WithSession & { sessionData: GetSessionStatusResponse }) => void
  onWidgetClose?: (event: WithSession) => void
  onError?: (event: { error_code: string; message: string }) => void
}

export interface PatientStartRequest {
  /** The id of the session to create. */
  txn_id: string
  /**
   * The age is passed on as a string, and `biologicalSex` as the gender.
   */
  patient_details?: { username: string; age?: number; biologicalSex?: string }
  additional_data?: Record<string, unknown>
}
