/*
 * Maps a session's error code to the content of its error screen: texts, icon, optional progress
 * steps and whether a download is offered. Two codes have views of their own; everything else
 * shares the last one.
 */
import type { SessionError } from '@/core/store'

export interface SessionErrorView {
  title: string
  description: string
  iconVariant: 'upload' | 'processing' | 'failed'
  /** The progress steps to show. */
  steps?: { label: string; state: 'done' | 'failed' | 'pending' }[]
  showDownload: boolean
}

const UPLOAD_FAILED_STEPS: SessionErrorView['steps'] = [
  { label: 'Recording', state: 'done' },
  { label: 'Transcript', state: 'failed' },
  { label: 'Notes', state: 'pending' },
]

/** The texts of a failed session's error screen. */
export function describeSessionError(error: SessionError | null | undefined): SessionErrorView {
  if (error?.code === 'upload_failed')
    return {
      title: 'We could not upload your recording',
      description: 'Your recording is safe. Please retry uploading.',
      iconVariant: 'upload',
      steps: UPLOAD_FAILED_STEPS,
      showDownload: true,
    }
  // This one is a question rather than a failure, hence no download. The error's own message is
  // preferred, and an empty one falls back to the built-in text.
  if (error?.code === 'chunk_limit_reached')
    return {
      title: 'Are you still there?',
      description:
        error.message ||
        'This recording has been going on for a while. End it now to generate your notes, or continue if your consultation is still in progress.',
      iconVariant: 'processing',
      showDownload: false,
    }
  // Reached for unknown codes and also for a null or undefined error, so the screen always has
  // something to show.
  return {
    title: 'Failed to generate transcript',
    description: "Something went wrong, and we weren't able to generate a transcript.",
    iconVariant: 'failed',
    showDownload: true,
  }
}
