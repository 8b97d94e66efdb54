/*
 * Defines the base error that the client's failures share, with a code for the failed area, a
 * context, a hint and an optional recovery reason. A small factory derives one class per area,
 * fixing its name and code so that callers pass just a message and options. normalizeError
 * converts any caught value into one of these classes; it returns a matching error unchanged and
 * otherwise merges the old details with the new ones.
 */
import { messageOf } from '@common/error-text.ts'

export const TirsaErrorCode = {
  API: 'API_ERROR',
  CONNECTION: 'CONNECTION_ERROR',
  RECORDING: 'RECORDING_ERROR',
  FILE: 'FILE_ERROR',
  SESSION: 'SESSION_ERROR',
  MESSAGE: 'MESSAGE_ERROR',
  STORE: 'STORE_ERROR',
  CONFIGURATION: 'CONFIGURATION_ERROR',
  VALIDATION: 'VALIDATION_ERROR',
  AUTH: 'AUTH_ERROR',
  UNKNOWN: 'UNKNOWN_ERROR',
} as const
/**
 * Shares its name with the constant, so one import serves as both the value and the union of its
 * strings.
 */
export type TirsaErrorCode = (typeof TirsaErrorCode)[keyof typeof TirsaErrorCode]

/** Tells the application how to react to a failed authentication or recovery. */
export const TIRSA_RECOVERY_REASON = {
  AUTH_EXPIRED: 'AUTH_EXPIRED',
  SESSION_NOT_FOUND: 'SESSION_NOT_FOUND',
  SESSION_FORBIDDEN: 'SESSION_FORBIDDEN',
  RETRY_LATER: 'RETRY_LATER',
} as const
/**
 * Built from the keys, which works for the values because each key equals its value. Keep them
 * equal when adding a reason.
 */
export type RecoveryReason = keyof typeof TIRSA_RECOVERY_REASON

interface TirsaErrorOptions {
  cause?: unknown
  /** Details of the failure; `stage` names the operation that failed. */
  context?: Record<string, unknown>
  /** What a developer should check. */
  hint?: string
  reason?: RecoveryReason
  /**
   * normalizeError doesn't take this over from the error it wraps, so the new error falls back to
   * its hint or message unless the options set it.
   */
  displayMessage?: string
}

/** Every failure of the agent client. Class names are spelled out, since the build minifies them. */
export class TirsaError extends Error {
  override name = 'TirsaError'
  readonly code: TirsaErrorCode
  /**
   * The time when this object was built; wrapping an error gives the wrapper a new one.
   */
  readonly timestamp = new Date()
  readonly context?: Record<string, unknown>
  readonly hint?: string
  readonly reason?: RecoveryReason
  readonly displayMessage: string

  constructor(
    message: string,
    code: TirsaErrorCode = TirsaErrorCode.UNKNOWN,
    options: TirsaErrorOptions = {},
  ) {
    super(message, { cause: options.cause })
    this.code = code
    this.context = options.context
    this.hint = options.hint
    this.reason = options.reason
    // Never undefined: without a display text it is the hint, and without a hint the message. An
    // empty string counts as set here.
    this.displayMessage = options.displayMessage ?? options.hint ?? message
  }
}

/**
 * Returns a new class on each call, so instanceof can tell the areas apart although their code is
 * the same.
 */
const areaError = (name: string, code: TirsaErrorCode) =>
  class extends TirsaError {
    /**
     * Replaces the 'TirsaError' that the base class's field sets first.
     */
    override name = name
    constructor(message: string, options?: TirsaErrorOptions) {
      super(message, code, options)
    }
  }

/**
 * An existing error of another area, such as a StoreError, is no instance of this class, so
 * normalizeError wraps it and keeps it as the cause.
 */
export class ConnectionError extends areaError('ConnectionError', TirsaErrorCode.CONNECTION) {}
export class RecordingError extends areaError('RecordingError', TirsaErrorCode.RECORDING) {}
export class AuthenticationError extends areaError('AuthenticationError', TirsaErrorCode.AUTH) {}
export class FileError extends areaError('FileError', TirsaErrorCode.FILE) {}
export class SessionError extends areaError('SessionError', TirsaErrorCode.SESSION) {}
export class MessageError extends areaError('MessageError', TirsaErrorCode.MESSAGE) {}
export class StoreError extends areaError('StoreError', TirsaErrorCode.STORE) {}
export class ConfigurationError extends areaError('ConfigurationError', TirsaErrorCode.CONFIGURATION) {}
export class ValidationError extends areaError('ValidationError', TirsaErrorCode.VALIDATION) {}

/** Turns anything thrown into the expected class, keeping its message, context, hint and recovery reason. */
export function normalizeError<T extends TirsaError>(
  value: unknown,
  Expected: new (message: string, options?: TirsaErrorOptions) => T,
  fallbackMessage: string,
  options: TirsaErrorOptions = {},
): T {
  if (value instanceof Expected) return value
  const known = value instanceof TirsaError ? value : undefined
  return new Expected(messageOf(value, fallbackMessage), {
    ...options,
    context: { ...known?.context, ...options.context },
    hint: options.hint ?? known?.hint,
    reason: options.reason ?? known?.reason,
    cause: options.cause ?? value,
  })
}
