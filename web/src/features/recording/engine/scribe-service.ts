/*
 * Passes the engine's calls on to the client that getSDK returns. Each method asks for the client
 * when it is called rather than keeping one, so a client replaced by configureSDK or a token
 * renewed since the last call takes effect at once. Nothing is queued, retried or cached here, so
 * callers such as saveConversation add their own order and retries.
 */
import { keepSignedInDuring } from '@/core/request'
import type { ScribeClient } from '../client'
import { getSDK } from './sdk-provider'

/**
 * Takes the argument list of a method from the client's own type, so a changed signature shows up
 * at the callers here. A property that is not a function gives never.
 */
type Call<Api, Name extends keyof Api> = Api[Name] extends (...args: infer Args) => unknown ? Args : never
type Sessions<Name extends keyof ScribeClient['sessions']> = Call<ScribeClient['sessions'], Name>
type Documents<Name extends keyof ScribeClient['documents']> = Call<ScribeClient['documents'], Name>
type Client<Name extends keyof ScribeClient> = Call<ScribeClient, Name>

/** The application's calls to the voice service. Each returns the client's result object. */
export const scribeService = {
  createSession: async (...args: Sessions<'createSession'>) => getSDK().sessions.createSession(...args),
  // Leaving out `presigned` asks for true; an omitted `version` is passed on as undefined.
  getSessionDetails: async (session_id: string, presigned = true, version?: string) =>
    getSDK().sessions.getSessionDetails({ session_id, presigned, version }),
  patchSessionStatus: async (...args: Sessions<'patchSessionStatus'>) =>
    getSDK().sessions.patchSessionStatus(...args),
  // Sends a patch that holds only the conversation id, through the same client method as
  // patchSessionStatus.
  setConversationId: async (sessionId: string, conversation_id: string) =>
    getSDK().sessions.patchSessionStatus({ conversation_id }, sessionId),
  endSession: async (...args: Sessions<'endSession'>) => getSDK().sessions.endSession(...args),
  // An empty template id is left out of the options, just like a missing one.
  getSessionStatus: async (sessionId: string, templateId?: string, version?: string) =>
    getSDK().getSessionStatus(sessionId, { ...(templateId ? { templateId } : {}), version }),

  startRecordingForExistingSession: async (...args: Client<'startRecordingForExistingSession'>) =>
    getSDK().startRecordingForExistingSession(...args),
  // Not async, because the caller reads `ok` from the result in the same step, and `is_paused`
  // after a failed resume.
  pauseRecording: () => getSDK().pauseRecording(),
  resumeRecording: () => getSDK().resumeRecording(),
  /** Uploads the remaining audio, so an expired login must not sign the doctor out meanwhile. */
  endRecording: (...args: Client<'endRecording'>) =>
    keepSignedInDuring(async () => getSDK().endRecording(...args)),
  cancelSession: async (...args: Client<'cancelSession'>) => getSDK().cancelSession(...args),
  // The client may lack this method; the call then does nothing and returns undefined.
  forceAllowMoreChunks: () => getSDK().forceAllowMoreChunks?.(),
  retryUploadRecording: async (...args: Client<'retryUploadRecording'>) =>
    getSDK().retryUploadRecording(...args),
  processPreRecordedAudio: async (...args: Client<'processPreRecordedAudio'>) =>
    getSDK().processPreRecordedAudio(...args),

  createDocument: async (...args: Documents<'createDocument'>) => getSDK().documents.createDocument(...args),
  updateDocument: async (...args: Documents<'updateDocument'>) => getSDK().documents.updateDocument(...args),
  deleteDocument: async (...args: Documents<'deleteDocument'>) => getSDK().documents.deleteDocument(...args),
  getDocument: async (...args: Documents<'getDocument'>) => getSDK().documents.getDocument(...args),
  convertTranscriptionToTemplate: async (...args: Documents<'convertTranscriptionToTemplate'>) =>
    getSDK().documents.convertTranscriptionToTemplate(...args),

  addSessionContext: async (...args: Sessions<'addSessionContext'>) =>
    getSDK().sessions.addSessionContext(...args),
  removeSessionContext: async (...args: Sessions<'removeSessionContext'>) =>
    getSDK().sessions.removeSessionContext(...args),
  getSessionHistory: async (...args: Sessions<'getSessionHistory'>) =>
    getSDK().sessions.getSessionHistory(...args),
  updateConfig: async (...args: Sessions<'updateConfig'>) => getSDK().sessions.updateConfig(...args),
  getDoctorHeaderFooter: async (...args: Sessions<'getDoctorHeaderFooter'>) =>
    getSDK().sessions.getDoctorHeaderFooter(...args),
}
