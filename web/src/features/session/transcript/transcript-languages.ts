/*
 * Finds, loads and translates the transcript entries of a session by language. Loading and
 * translating both run inside whileLoading, which keeps a flag for the language in the store,
 * where the reader looks to show progress and to avoid a second load. A translation is requested,
 * polled for, looked up in the store and then loaded like any other entry.
 */
import { tellDoctor } from '@/core/messages'
import { withAuthRetry } from '@/core/request'
import { sessionOf, useAppStore, type SessionDocument } from '@/core/store'
import { loadDocumentContent, transcriptLanguage } from '@/features/note'
import { pollUntilProcessed, scribeService } from '@/features/recording/engine'

export const findTranscript = (sessionId: string, language: string) =>
  sessionOf(sessionId)?.transcript.find((entry) => transcriptLanguage(entry) === language)

async function whileLoading(sessionId: string, language: string, work: () => Promise<void>): Promise<void> {
  const { setTranscriptLangLoading } = useAppStore.getState()
  setTranscriptLangLoading(sessionId, language, true)
  // The flag is cleared also when the work rejects; otherwise the language would count as loading
  // for good. The rejection itself still reaches the caller.
  await work().finally(() => setTranscriptLangLoading(sessionId, language, false))
}

/** Reads the text into the store. The entry's content stays null if that fails. */
export const loadTranscriptLanguage = (sessionId: string, language: string, entry: SessionDocument) =>
  whileLoading(sessionId, language, () => loadDocumentContent(sessionId, entry))

/** Asks the service to translate the transcript, and loads the result. */
export function translateTranscript(sessionId: string, language: string): Promise<void> {
  // A function rather than a value, because the session can be deleted while a request is awaited.
  const isSessionGone = () => !sessionOf(sessionId)
  const report = (text: string) => {
    if (!isSessionGone()) tellDoctor({ sessionId, text })
  }
  return whileLoading(sessionId, language, async () => {
    try {
      const response = await withAuthRetry(
        () => scribeService.convertTranscriptionToTemplate({ txn_id: sessionId, target_language: language }),
        `convert transcription to ${language}`,
      )
      if (!response.ok || response['status'] === 'failed')
        return console.error('Failed to convert transcription:', response['error'] ?? response.message)
      if (isSessionGone()) return
      if ((await pollUntilProcessed(sessionId)) === 'failed')
        return report('Translation is taking longer than expected. Please try again.')
      // Looked up only now: the reader asks for a translation just when the language has no entry
      // yet.
      const entry = findTranscript(sessionId, language)
      if (entry) await loadDocumentContent(sessionId, entry)
    } catch (error) {
      console.error('Error converting transcription:', error)
      report('Failed to translate transcription. Please try again.')
    }
  })
}
