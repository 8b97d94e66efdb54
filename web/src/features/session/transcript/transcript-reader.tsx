/*
 * Shows the transcript of a session below a picker for its language. The store holds the entries,
 * the picked language and the loading flags, while useTranscriptText remembers for this mounted
 * reader which entries were requested and which reads failed. A pick is stored first, and then
 * either loads the entry that exists or asks for a translation. The body follows from that state
 * as a skeleton, an error, a notice of an empty transcript or the text. Text missing from the
 * entry on display is loaded by an effect, without a click.
 */
import { useCallback, useEffect, useId, useRef, useState } from 'react'
import { mayRecordElsewhere, sessionOf, useAppStore, useSession, type SessionDocument } from '@/core/store'
import { OptionSelect, ScrollRegion, SessionBodySkeleton, Spinner } from '@/core/ui'
import { OUTPUT_LANGUAGES } from '@/core/user-config'
import { ErrorStatePanel, StatusPanel, type ErrorAction, type ErrorState } from '@/features/editor/status'
import { transcriptLanguage, transcriptOnDisplay } from '@/features/note'
import { describeSessionError } from '@/features/recording/ui'
import { findTranscript, loadTranscriptLanguage, translateTranscript } from './transcript-languages'

const NOT_PROCESSED: ErrorState = {
  title: 'We could not process this session',
  description: "Your recording is safe, but hasn't been processed yet. Please try again.",
  iconVariant: 'processing',
  steps: [
    { label: 'Recording', state: 'done' },
    { label: 'Transcript', state: 'failed' },
    { label: 'Notes', state: 'pending' },
  ],
  showDownload: true,
}

const NOT_ENDED: ErrorState = {
  title: 'This session was not ended',
  description:
    'Open it on the computer that recorded it, which may have audio left to send. “Try again” here ends the recording, with notes only from what has arrived.',
  iconVariant: 'processing',
  showDownload: true,
}

const UNREADABLE: ErrorState = {
  title: 'Failed to load transcript',
  description: 'Check your internet connection and try again.',
  iconVariant: 'failed',
  showDownload: false,
}

/**
 * Such an entry is not loaded, and the picker is disabled for it.
 */
const isUnfinished = (entry: SessionDocument) => entry.status === 'failure' || entry.status === 'in-progress'
/**
 * Only text that has been read can be empty. If content is null, the optional chain gives
 * undefined, which differs from '', so an unread entry goes on to be loaded.
 */
const isEmpty = (entry: SessionDocument) => entry.status === 'success' && entry.content?.trim() === ''

export interface TranscriptProps {
  sessionId: string
  /** Given when the transcript failed and can be recommitted. */
  errorAction: ErrorAction | null
}

/** The transcript of a processed session, in the language that the doctor picks. */
export function TranscriptReader({ sessionId, errorAction }: TranscriptProps) {
  const entry = useSession(sessionId, transcriptOnDisplay)
  const mayBeRecording = useSession(sessionId, mayRecordElsewhere)
  const selected = useSession(sessionId, (session) => session?.ui.selected_transcript_lang)
  // A language that was requested has no entry until it is translated.
  const shownLanguage = selected || (entry ? transcriptLanguage(entry) : 'raw')
  // Looked up by the language shown rather than by the entry: a translation sets this flag before
  // its entry exists, so the skeleton appears as soon as the doctor picks.
  const isLoading = useSession(sessionId, (session) => session?.ui.transcript_loading[shownLanguage])
  const { hasFailed, load } = useTranscriptText(sessionId, entry)

  const choose = (language: string) => {
    // Stored before the work starts, so that the loading flag is looked up under the new language.
    useAppStore.getState().setSessionV2Ui(sessionId, { selected_transcript_lang: language })
    const known = findTranscript(sessionId, language)
    if (known) load(known)
    else void translateTranscript(sessionId, language)
  }

  function body() {
    if (isLoading) return <SessionBodySkeleton />
    if (!entry || isUnfinished(entry)) {
      const failed = describeSessionError(null)
      const [problem] = entry?.errors ?? []
      // An empty message falls through to the code, and a missing code to the general text: {
      // code: 'no_audio', message: '' } shows no_audio.
      const description = problem?.message || problem?.code || failed.description
      // Trying again ends the recording, so a session that may still be running on another
      // computer gets the text that says so.
      const unprocessed = mayBeRecording ? NOT_ENDED : NOT_PROCESSED
      const state = errorAction ? unprocessed : { ...failed, description }
      return <ErrorStatePanel sessionId={sessionId} state={state} action={errorAction} />
    }
    if (isEmpty(entry))
      return (
        <StatusPanel
          variant="in-progress"
          title="Transcript is empty"
          description="No speech was captured in this recording, so it can't be translated or converted into notes."
        />
      )
    if (entry.content !== null) return <Conversation text={entry.content} />
    // Content is null from here on. The skeleton covers the time until the first read has ended,
    // and the error panel needs a read that failed.
    if (!hasFailed) return <SessionBodySkeleton />
    const retry = { label: 'Try again', onClick: () => load(entry) }
    return <ErrorStatePanel sessionId={sessionId} state={UNREADABLE} action={retry} />
  }

  return (
    <>
      <LanguageBar
        sessionId={sessionId}
        language={shownLanguage}
        disabled={!entry || isUnfinished(entry) || isEmpty(entry)}
        onChoose={choose}
      />
      <ScrollRegion aria-label="Transcript text" className="flex min-h-0 flex-1 flex-col overflow-y-auto">
        {body()}
      </ScrollRegion>
    </>
  )
}

/** Loads the entry's text. A read that failed is retried only by `load`, when the doctor asks. */
function useTranscriptText(sessionId: string, entry: SessionDocument | undefined) {
  // A ref, because noting a request need not render anything. The failures are state, because they
  // must bring up the error panel.
  const requested = useRef(new Set<string>())
  const [failedKeys, setFailedKeys] = useState<readonly string[]>([])
  const isBusy = useSession(
    sessionId,
    (session) => entry && session?.ui.transcript_loading[transcriptLanguage(entry)],
  )

  const load = useCallback(
    (wanted: SessionDocument) => {
      const [key, language] = [keyOf(wanted), transcriptLanguage(wanted)]
      // The flag is read from the store at the time of the call, not from the last render.
      // whileLoading sets it synchronously, so a second click finds it set and starts no second
      // read.
      if (
        wanted.content !== null ||
        isUnfinished(wanted) ||
        sessionOf(sessionId)?.ui.transcript_loading[language]
      )
        return
      // Noted before the read starts. Success removes the key, so the effect may load the text
      // again if it is ever dropped; after a failure the key stays, which keeps the effect from
      // retrying in a loop.
      requested.current.add(key)
      void loadTranscriptLanguage(sessionId, language, wanted).then(() => {
        // A failed read shows as content that is still null. If the session is gone, the lookup
        // gives undefined instead, and nothing is marked as failed.
        if (findTranscript(sessionId, language)?.content === null) setFailedKeys((keys) => [...keys, key])
        else requested.current.delete(key)
      })
    },
    [sessionId],
  )
  // isBusy is a dependency so that this runs again once the flag clears: a load called while it is
  // set returns without doing anything.
  useEffect(() => {
    if (entry && !isBusy && !requested.current.has(keyOf(entry))) load(entry)
  }, [entry, isBusy, load])

  // A key stays in failedKeys even after a retry that works. The error panel still goes, because
  // body checks for content first.
  return { hasFailed: entry !== undefined && failedKeys.includes(keyOf(entry)), load }
}

/**
 * Pairs the document with its language, as in t1:hi, so that a failed read in one language does
 * not count against another.
 */
const keyOf = (entry: SessionDocument) => `${entry.document_id}:${transcriptLanguage(entry)}`

interface LanguageBarProps {
  sessionId: string
  language: string
  disabled: boolean
  onChoose: (language: string) => void
}

function LanguageBar({ sessionId, language, disabled, onChoose }: LanguageBarProps) {
  const id = useId()
  const entries = useSession(sessionId, (session) => session?.transcript)
  const loading = useSession(sessionId, (session) => session?.ui.transcript_loading)
  const options = OUTPUT_LANGUAGES.map((option) => {
    const hasData = entries?.some((entry) => transcriptLanguage(entry) === option.id)
    // The spinner takes precedence over the dot. The dot marks a language that has an entry, even
    // if its text has not been read.
    const mark = loading?.[option.id] ? (
      <Spinner className="size-3!" />
    ) : (
      hasData && <span className="size-1.5 rounded-full bg-success" />
    )
    // The width is fixed so that the labels line up with or without a mark.
    const marker = <span className="grid w-3 place-items-center">{mark}</span>
    return { ...option, marker, className: mark ? 'font-semibold' : undefined }
  })
  return (
    <div className="flex shrink-0 items-center gap-3 border-b px-5 py-2">
      <label htmlFor={id} className="text-ink-soft">
        Output language
      </label>
      <OptionSelect
        id={id}
        value={language}
        options={options}
        onSelectionChange={onChoose}
        placeholder="Select a language"
        disabled={disabled}
        className="h-8 w-40"
      />
    </div>
  )
}

/** The text as it is, with the speaker of a line such as "Doctor: Good morning." in bold. */
function Conversation({ text }: { text: string }) {
  return (
    <div className="flex max-w-3xl flex-col gap-2 px-5 py-4 leading-6 whitespace-pre-wrap select-text">
      {text.split('\n').map((line, index) => {
        // The colon must be among the first 31 characters, with white space after it. "Doctor:
        // Good morning." gives "Doctor:", while "10:30 came back" gives '' and stays plain,
        // because a digit follows the colon. The slice then removes just what is already shown in
        // bold.
        const speaker = /^[^:]{1,30}:(?=\s)/.exec(line)?.[0] ?? ''
        return (
          <p key={index}>
            {speaker && <span className="font-semibold">{speaker}</span>}
            {line.slice(speaker.length)}
          </p>
        )
      })}
    </div>
  )
}
