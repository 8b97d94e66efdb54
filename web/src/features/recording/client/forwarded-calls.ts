/*
 * Gives a client class flat methods that pass straight through to its recording and output parts.
 * The argument types are derived from those parts, so a changed signature there carries over
 * without an edit here. No state is kept and results are returned untouched.
 */
import type { ScribeOutputApi } from './output-api'
import type { ScribeRecordingFacade } from './recording-facade'

/**
 * Extracts the parameter list of the named method. A member that is not a function gives `never`,
 * so it cannot be forwarded by mistake.
 */
type Arguments<Api, Name extends keyof Api> = Api[Name] extends (...args: infer Args) => unknown
  ? Args
  : never
type Recording<Name extends keyof ScribeRecordingFacade> = Arguments<ScribeRecordingFacade, Name>
type Output<Name extends keyof ScribeOutputApi> = Arguments<ScribeOutputApi, Name>

/** The recording and output calls that are also exposed directly on the client. */
export abstract class ForwardedCalls {
  /**
   * The subclass must supply both parts. They are looked up when a method is called, not when it
   * is defined, so it does no harm that the fields below are initialised before the subclass sets
   * its own.
   */
  abstract readonly recording: ScribeRecordingFacade
  abstract readonly output: ScribeOutputApi

  /**
   * An arrow function held in a field keeps its `this`, so callers can detach the method and pass
   * it on as a callback. The same goes for the rest.
   */
  initTransaction = (...args: Recording<'initTransaction'>) => this.recording.initTransaction(...args)
  startRecording = (...args: Recording<'startRecording'>) => this.recording.startRecording(...args)
  startRecordingV2 = (...args: Recording<'startRecordingV2'>) => this.recording.startRecordingV2(...args)
  startRecordingForExistingSession = (...args: Recording<'startRecordingForExistingSession'>) =>
    this.recording.startRecordingForExistingSession(...args)
  pauseRecording = () => this.recording.pauseRecording()
  resumeRecording = () => this.recording.resumeRecording()
  forceAllowMoreChunks = () => this.recording.forceAllowMoreChunks()
  endRecording = (...args: Recording<'endRecording'>) => this.recording.endRecording(...args)
  getSessionStatus = (...args: Recording<'getSessionStatus'>) => this.recording.getSessionStatus(...args)
  retryUploadRecording = (...args: Recording<'retryUploadRecording'>) =>
    this.recording.retryUploadRecording(...args)
  cancelSession = (...args: Recording<'cancelSession'>) => this.recording.cancelSession(...args)
  processPreRecordedAudio = (...args: Recording<'processPreRecordedAudio'>) =>
    this.recording.processPreRecordedAudio(...args)
  commitTransactionCall = () => this.recording.commitTransactionCall()
  stopTransactionCall = () => this.recording.stopTransactionCall()

  getTemplateOutput = (...args: Output<'getTemplateOutput'>) => this.output.getTemplateOutput(...args)
  getOutputTranscription = (...args: Output<'getOutputTranscription'>) =>
    this.output.getOutputTranscription(...args)
  getChunkTranscript = (...args: Output<'getChunkTranscript'>) => this.output.getChunkTranscript(...args)
  pollSessionOutput = (...args: Output<'pollSessionOutput'>) => this.output.pollSessionOutput(...args)
}
